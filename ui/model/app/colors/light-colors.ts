import { CONTRAST_BACKGROUNDS, contrastRatio } from './color-palette.ts'
import { type Palette, PALETTE_STEPS, type PaletteStep } from './theme-palettes.ts'

/** The palette step of each colour that is readable in the light scheme. */
export const PALETTE_LIGHT_STEP: Readonly<Record<string, number>> = {
  ...Object.fromEntries(['slate', 'gray', 'zinc', 'neutral', 'stone', 'indigo'].map(name => [name, 500])),
  ...Object.fromEntries(
    ['orvo', 'red', 'blue', 'violet', 'purple', 'fuchsia', 'pink', 'rose'].map(name => [name, 600]),
  ),
  ...Object.fromEntries(
    ['orange', 'amber', 'yellow', 'lime', 'green', 'emerald', 'teal', 'cyan', 'sky'].map(name => [name, 700]),
  ),
}

/** The CSS rules for colours in the light scheme. `:where` gives them no specificity, so that any other rule overrides them. */
export function lightColorStepsCss(colors: Record<string, string | undefined>): string {
  const lines = Object.entries(colors).flatMap(([role, name]) =>
    role !== 'neutral' && name && Object.hasOwn(PALETTE_LIGHT_STEP, name)
      ? [`  --ui-${role}: var(--ui-color-${role}-${PALETTE_LIGHT_STEP[name]});`]
      : [],
  )
  return [':where(:root:not(.dark)) {', ...lines, '}'].join('\n')
}

export function lightAccentStep(palette: Palette): PaletteStep {
  const readable = (color: string) =>
    (contrastRatio(color, '#FFFFFF') ?? 0) >= 4.5 &&
    (contrastRatio(color, CONTRAST_BACKGROUNDS.light) ?? 0) >= 3
  return PALETTE_STEPS.find(step => readable(palette[step])) ?? '950'
}

interface Hsl {
  /** In degrees; `s` and `l` in percent. */
  h: number
  s: number
  l: number
}
type Rgb = [number, number, number]

function hslToRgb({ h, s, l }: Hsl): Rgb {
  const [saturation, lightness] = [s / 100, l / 100]
  const spread = saturation * Math.min(lightness, 1 - lightness)
  return [0, 8, 4].map(offset => {
    const k = (((offset + h / 30) % 12) + 12) % 12
    return Math.round(255 * (lightness - spread * Math.max(-1, Math.min(k - 3, 9 - k, 1))))
  }) as Rgb
}
function rgbToHex(rgb: Rgb): string {
  return `#${rgb.map(channel => channel.toString(16).padStart(2, '0')).join('')}`
}
export function hslToHex(color: Hsl): string {
  return rgbToHex(hslToRgb(color))
}

/** Share of the lane's colour in the background of a branch badge. */
const BADGE_TINT_MIX = 0.18
const MAX_LIGHTNESS = 42
const HSL = /^hsl\(\s*(-?\d*\.?\d+)(?:deg)?(?:\s?,\s?|\s+)(\d*\.?\d+)%(?:\s?,\s?|\s+)(\d*\.?\d+)%\s*\)$/i

function darken(color: Hsl, background: string, ratio: number): Hsl {
  const readable = (l: number) => (contrastRatio(hslToHex({ ...color, l }), background) ?? 0) >= ratio
  if (readable(color.l)) return color
  let [low, high] = [0, color.l]
  for (let step = 0; step < 16; step++) {
    const l = (low + high) / 2
    if (readable(l)) low = l
    else high = l
  }
  return { ...color, l: Math.floor(low * 10) / 10 }
}

/** Adjusts the colour of a git lane, or of the text in its badge, to the scheme. */
export function adjustTileColorForScheme(
  text: string,
  scheme: 'dark' | 'light',
  mode: 'lane' | 'badgeText',
): string {
  const found = scheme === 'light' ? HSL.exec(text) : null
  if (!found) return text
  const [h, s, l] = found.slice(1).map(Number) as Rgb
  const paper = CONTRAST_BACKGROUNDS.light
  let color = darken({ h, s, l: Math.min(l, MAX_LIGHTNESS) }, paper, 3)
  if (mode === 'badgeText') {
    const tint = hslToRgb(color)
    const mixed = tint.map((channel, index) => {
      const below = parseInt(paper.slice(1 + index * 2, 3 + index * 2), 16)
      return Math.round(channel * BADGE_TINT_MIX + below * (1 - BADGE_TINT_MIX))
    }) as Rgb
    color = darken(color, rgbToHex(mixed), 4.5)
  }
  return `hsl(${color.h} ${color.s}% ${color.l}%)`
}
