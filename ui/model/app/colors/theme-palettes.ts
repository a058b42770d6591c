/*
 * Holds the app's built-in palettes and the choices of neutral tone and accent colour, and maps
 * arbitrary values onto them. The normalizing functions accept unknown input, such as a stored
 * setting, and fall back to a default instead of failing. A free hex colour takes another path: it
 * is first looked up among known system accents, and then compared with the swatch of each
 * palette. Nothing here changes after loading.
 */
import type { NeutralTone } from '@shared/settings/app-settings.ts'

/**
 * From light to dark. The order matters: `palette` assigns its colours by index, and code that
 * builds or searches palettes relies on it too.
 */
export const PALETTE_STEPS = [
  '50',
  '100',
  '200',
  '300',
  '400',
  '500',
  '600',
  '700',
  '800',
  '900',
  '950',
] as const
export type PaletteStep = (typeof PALETTE_STEPS)[number]
export type Palette = Record<PaletteStep, string>

/**
 * Takes eleven hex colours without "#", separated by single spaces, in the order of
 * `PALETTE_STEPS`. The count isn't checked: a missing colour would become "#undefined".
 */
function palette(colors: string): Palette {
  const list = colors.split(' ')
  return Object.fromEntries(PALETTE_STEPS.map((step, index) => [step, `#${list[index]}`])) as Palette
}

export const BRAND_PALETTE = palette(
  'FFF7F0 FFECDE FFD7B9 FFB987 F2852B E46D00 C25200 A43F0B 843312 6A2B13 421707',
)
export const INK_PALETTE = palette(
  'F7F8FA EAEBF1 DADDE6 C3C7D5 959BB3 696F88 4E546D 393E55 252A3C 171A2E 11131D',
)

/** The palette of each neutral tone, and its name in the UI kit. */
export const NEUTRAL_TONE_PALETTES: Record<NeutralTone, { scale: string; colors: Palette }> = {
  cold: { scale: 'ink', colors: INK_PALETTE },
  neutral: {
    scale: 'neutral',
    colors: palette('FAFAFA F5F5F5 E5E5E5 D4D4D4 A1A1A1 737373 525252 404040 262626 171717 0A0A0A'),
  },
  warm: {
    scale: 'stone',
    colors: palette('FAFAF9 F5F5F4 E7E5E4 D6D3D1 A6A09B 79716B 57534D 44403B 292524 1C1917 0C0A09'),
  },
}
export const NEUTRAL_TONE_OPTIONS: readonly { label: string; value: NeutralTone }[] = [
  { label: 'Cold', value: 'cold' },
  { label: 'Neutral', value: 'neutral' },
  { label: 'Warm', value: 'warm' },
]
export const DEFAULT_NEUTRAL_TONE: NeutralTone = 'neutral'

/**
 * Returns the option's own value, so the result is a valid tone whatever was passed in.
 */
export function normalizeNeutralTone(value: unknown): NeutralTone {
  return NEUTRAL_TONE_OPTIONS.find(option => option.value === value)?.value ?? DEFAULT_NEUTRAL_TONE
}

/** The swatch of each colour. Of equally near colours, `nearestPaletteColorName` takes the first. */
const PRIMARY_SWATCH_HEX: Readonly<Record<string, string>> = {
  orvo: BRAND_PALETTE['400'],
  slate: '#94a3b8',
  gray: '#9ca3af',
  zinc: '#a1a1aa',
  neutral: '#a3a3a3',
  stone: '#a8a29e',
  red: '#f87171',
  orange: '#fb923c',
  amber: '#fbbf24',
  yellow: '#facc15',
  lime: '#a3e635',
  green: '#4ade80',
  emerald: '#34d399',
  teal: '#2dd4bf',
  cyan: '#22d3ee',
  sky: '#38bdf8',
  blue: '#60a5fa',
  indigo: '#818cf8',
  violet: '#a78bfa',
  purple: '#c084fc',
  fuchsia: '#e879f9',
  pink: '#f472b6',
  rose: '#fb7185',
}
export const DEFAULT_PRIMARY_COLOR = 'orvo'
/**
 * In lower case, these labels become the values of the options and parts of CSS variable names, so
 * renaming one also changes the value. The greys, from slate to stone, have swatches above but
 * aren't offered here.
 */
const PRIMARY_COLOR_LABELS = [
  'Orvo',
  'Red',
  'Orange',
  'Amber',
  'Yellow',
  'Lime',
  'Green',
  'Emerald',
  'Teal',
  'Cyan',
  'Sky',
  'Blue',
  'Indigo',
  'Violet',
  'Purple',
  'Fuchsia',
  'Pink',
  'Rose',
]
export const PRIMARY_COLOR_OPTIONS = PRIMARY_COLOR_LABELS.map(label => {
  const value = label.toLowerCase()
  const swatch = value === DEFAULT_PRIMARY_COLOR ? 'var(--color-orvo-400)' : `var(--color-${value}-500)`
  return { label, value, swatch }
})

/**
 * Returns the name of an actual palette, so "system" becomes the default like any unknown value.
 * Use `normalizePrimaryColorChoice` to keep it.
 */
export function normalizePrimaryColor(value: unknown): string {
  return PRIMARY_COLOR_OPTIONS.find(option => option.value === value)?.value ?? DEFAULT_PRIMARY_COLOR
}
/** Whether a value is a valid choice of the accent colour. "system" stands for that of the operating system. */
export function isPrimaryColorChoice(value: unknown): value is string {
  return value === 'system' || PRIMARY_COLOR_OPTIONS.some(option => option.value === value)
}
export function normalizePrimaryColorChoice(value: unknown): string {
  return isPrimaryColorChoice(value) ? value : DEFAULT_PRIMARY_COLOR
}
/**
 * Covers the greys too. Names without a swatch, such as "system", get the default's colour.
 */
export function primaryColorHex(name: string): string {
  return PRIMARY_SWATCH_HEX[name] ?? PRIMARY_SWATCH_HEX[DEFAULT_PRIMARY_COLOR]!
}

/** Accent colours of operating systems, with the corresponding palette names. */
const SYSTEM_ACCENT_ALIASES: Readonly<Record<string, string>> = {
  '#3584e4': 'blue',
  '#2190a4': 'teal',
  '#3a944a': 'green',
  '#c88800': 'amber',
  '#ed5b00': 'orange',
  '#e62d42': 'red',
  '#d56199': 'pink',
  '#9141ac': 'purple',
  '#6f8396': 'slate',
  '#0a84ff': 'blue',
  '#bf5af2': 'purple',
  '#ff375f': 'pink',
  '#ff453a': 'red',
  '#ff9f0a': 'orange',
  '#ffd60a': 'yellow',
  '#32d74b': 'green',
  '#8e8e93': 'gray',
}

/**
 * Returns null for anything but a hex colour with "#". The result can be a grey, which isn't among
 * `PRIMARY_COLOR_OPTIONS`: "#8e8e93" gives "gray", for example.
 */
export function nearestPaletteColorName(text: string): string | null {
  const hex = text.trim().toLowerCase()
  // An exact match takes precedence over the calculated distance.
  if (Object.hasOwn(SYSTEM_ACCENT_ALIASES, hex)) return SYSTEM_ACCENT_ALIASES[hex]!
  const wanted = channels(hex)
  if (!wanted) return null
  let nearest: string | null = null
  let smallest = Infinity
  for (const [name, swatch] of Object.entries(PRIMARY_SWATCH_HEX)) {
    const [r, g, b] = channels(swatch.toLowerCase())!
    // The mean red value sets the weights of red and blue, to come closer to perceived difference
    // than plain RGB distance. At a mean of 0, red counts 2 and blue about 3; at 255 it is the
    // reverse. Green always counts 4. The root is omitted, as it wouldn't change the order.
    const mean = (wanted[0] + r) / 2
    const distance =
      (2 + mean / 256) * (wanted[0] - r) ** 2 +
      4 * (wanted[1] - g) ** 2 +
      (2 + (255 - mean) / 256) * (wanted[2] - b) ** 2
    // The strict comparison keeps the earlier name on a tie, so the order of the swatches matters.
    if (distance < smallest) [nearest, smallest] = [name, distance]
  }
  return nearest
}
/**
 * Accepts lower-case digits only, so callers convert first. Short forms are expanded: "#f00" gives
 * 255, 0, 0.
 */
function channels(hex: string): [number, number, number] | null {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/.exec(hex)?.[1]
  if (!digits) return null
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  return [0, 2, 4].map(start => parseInt(full.slice(start, start + 2), 16)) as [number, number, number]
}
