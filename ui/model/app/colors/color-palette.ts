/*
 * Converts colours between hex and Oklch, and uses this to build palettes and to darken colours
 * until they are readable. Hex text is validated and split into channels, changed as Oklch, where
 * lightness can vary while the hue stays, and turned back into hex within the sRGB gamut. Contrast
 * is calculated separately, from the luminance of the hex colours. The only state that changes is
 * a cache of darkened colours.
 */
import { BRAND_PALETTE, NEUTRAL_TONE_PALETTES, type Palette, PALETTE_STEPS } from './theme-palettes.ts'

/** Perceptual lightness, chroma, and hue in radians. */
interface Oklch {
  l: number
  c: number
  h: number
}
type Rgb = [number, number, number]

/**
 * Target lightness for each of `PALETTE_STEPS`, by index, from light to dark. Both lists must stay
 * as long as the steps.
 */
const LIGHTNESS = [0.985, 0.955, 0.91, 0.855, 0.785, 0.705, 0.62, 0.54, 0.46, 0.4, 0.3]
/**
 * Relative chroma of each step: the lightest and darkest steps are less colourful than the middle.
 */
const CHROMA = [0.22, 0.38, 0.58, 0.8, 0.95, 1, 1, 0.95, 0.85, 0.72, 0.55]

/** Returns "#" and six upper-case digits; null for anything but a hex colour. */
export function normalizeHexColor(value: unknown): string | null {
  // The "#" is optional and outer white space is ignored, but four or eight digits, as used with
  // alpha, are rejected.
  const digits =
    typeof value === 'string' ? /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(value.trim())?.[1] : undefined
  if (!digits) return null
  // Doubles each digit of the short form: "abc" becomes "#AABBCC".
  return `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`.toUpperCase()
}
export function hexColorOr(value: unknown, fallback: string): string {
  return normalizeHexColor(value) ?? fallback
}
function parseHexRgb(value: unknown): Rgb | null {
  const hex = normalizeHexColor(value)
  return hex ? ([1, 3, 5].map(start => parseInt(hex.slice(start, start + 2), 16)) as Rgb) : null
}
/**
 * Limits alpha to the range from 0 to 1. Text that isn't a hex colour is returned as it is.
 */
export function hexToRgba(color: string, alpha: number): string {
  const rgb = parseHexRgb(color)
  return rgb ? `rgba(${rgb.join(', ')}, ${Math.min(1, Math.max(0, alpha))})` : color
}

function hexToOklch(text: string): Oklch | null {
  // Stricter than `parseHexRgb`: it needs "#" and six digits, so "#fff" gives null. Callers that
  // accept short forms must normalize first.
  const rgb = /^#[\da-f]{6}$/i.test(text) ? parseHexRgb(text) : null
  if (!rgb) return null
  const [r, g, b] = rgb.map(channel => {
    const c = channel / 255
    // Undoes the sRGB transfer curve, because the matrices below need linear light.
    return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4
  }) as Rgb
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b)
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b)
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b)
  const x = 1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s
  const y = 0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s
  return {
    l: 0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    c: Math.hypot(x, y),
    h: Math.atan2(y, x),
  }
}
/** Converts a colour to sRGB; null if it is outside of the sRGB gamut. */
function oklchToSrgb({ l: lightness, c, h }: Oklch): Rgb | null {
  const x = c * Math.cos(h)
  const y = c * Math.sin(h)
  const l = (lightness + 0.3963377774 * x + 0.2158037573 * y) ** 3
  const m = (lightness - 0.1055613458 * x - 0.0638541728 * y) ** 3
  const s = (lightness - 0.0894841775 * x - 1.291485548 * y) ** 3
  const channels = [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ].map(v => (v <= 0.0031308 ? 12.92 * v : 1.055 * Math.max(v, 0) ** (1 / 2.4) - 0.055)) as Rgb
  // The small tolerance accepts rounding errors at the edge of the gamut; `oklchToHex` clamps
  // them.
  return channels.every(v => v >= -0.001 && v <= 1.001) ? channels : null
}
function oklchToHex(color: Oklch): string {
  let found = oklchToSrgb(color)
  if (!found) {
    // Outside the gamut, the chroma is reduced while lightness and hue stay. `low` is the largest
    // chroma known to fit and `high` one that doesn't; twelve halvings narrow the gap to 1/4096 of
    // the original chroma.
    let [low, high] = [0, color.c]
    for (let step = 0; step < 12; step++) {
      const c = (low + high) / 2
      const tried = oklchToSrgb({ ...color, c })
      if (tried) [found, low] = [tried, c]
      else high = c
    }
    // If no chroma tried was displayable, a grey of the same lightness is used.
    found ??= oklchToSrgb({ ...color, c: 0 }) ?? [color.l, color.l, color.l]
  }
  const digits = found.map(v =>
    Math.round(Math.min(1, Math.max(0, v)) * 255)
      .toString(16)
      .padStart(2, '0'),
  )
  return `#${digits.join('')}`
}

/** A palette of eleven steps that contains the colour itself unchanged; null for anything but a hex colour. */
export function buildPaletteFromHex(text: string): Palette | null {
  const hex = text.trim().toLowerCase()
  const color = hexToOklch(hex)
  if (!color) return null
  const distances = LIGHTNESS.map(lightness => Math.abs(lightness - color.l))
  // The step nearest in lightness holds the given colour itself. Of equally near steps, the
  // lighter one wins.
  const anchor = distances.indexOf(Math.min(...distances))
  const steps = PALETTE_STEPS.map((step, index) => {
    // Scaled relative to the anchor. With chroma 0.15 and an anchor factor of 1, step 50 gets 0.22
    // × 0.15 = 0.033.
    const c = color.c * (CHROMA[index]! / CHROMA[anchor]!)
    return [step, index === anchor ? hex : oklchToHex({ l: LIGHTNESS[index]!, c, h: color.h })]
  })
  return Object.fromEntries(steps) as Palette
}

const GREY = NEUTRAL_TONE_PALETTES.neutral.colors
/**
 * The backgrounds against which contrast is measured: #171717 for dark and #F5F5F5 for light.
 */
export const CONTRAST_BACKGROUNDS = { dark: GREY['900'], light: GREY['100'] }

function relativeLuminance(color: unknown): number | null {
  const rgb = parseHexRgb(color)
  if (!rgb) return null
  const [r, g, b] = rgb.map(channel => {
    const c = channel / 255
    return c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4
  }) as Rgb
  return 0.2126 * r + 0.7152 * g + 0.0722 * b
}
/** The contrast between two colours, from 1 to 21; null if one of them isn't a hex colour. */
export function contrastRatio(color: string, background = CONTRAST_BACKGROUNDS.dark): number | null {
  const [a, b] = [relativeLuminance(color), relativeLuminance(background)]
  // The order of the colours doesn't matter. Black and white give 1.05 / 0.05 = 21, and equal
  // colours give 1.
  return a === null || b === null ? null : (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

export const MINIMUM_CONTRAST = 3

/** Cache for `darkenForLight`: lists use few colours many times, and each takes a binary search. */
const darkened = new Map<string, string>()
const MAX_KNOWN = 200

/** Darkens a colour for the light scheme until its contrast suffices. */
export function adjustColorForScheme(color: string, scheme: 'dark' | 'light'): string {
  if (scheme === 'dark') return color
  // The cache is emptied as a whole instead of entry by entry. Because this happens before adding,
  // it holds at most 201 colours.
  if (darkened.size > MAX_KNOWN) darkened.clear()
  const known = darkened.get(color) ?? darkenForLight(color)
  darkened.set(color, known)
  return known
}
function darkenForLight(color: string): string {
  const readable = (candidate: string) =>
    (contrastRatio(candidate, CONTRAST_BACKGROUNDS.light) ?? 0) >= MINIMUM_CONTRAST
  const oklch = hexToOklch(normalizeHexColor(color) ?? '')
  // Text that isn't a hex colour and colours with enough contrast keep their original spelling.
  if (!oklch || readable(color)) return color
  // Searches for the greatest lightness that is still readable. `low` starts at black, which is
  // readable on the light background, and stays readable throughout, so the result is taken from
  // it and not from `high`.
  let [low, high] = [0, oklch.l]
  for (let step = 0; step < 16; step++) {
    const l = (low + high) / 2
    if (readable(oklchToHex({ ...oklch, l }))) low = l
    else high = l
  }
  return normalizeHexColor(oklchToHex({ ...oklch, l: low }))!
}

export { BRAND_PALETTE, GREY }
