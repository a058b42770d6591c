/*
 * Turns the two style words of a run into inline CSS. A palette puts the theme's named colours, a
 * colour cube and a row of greys into one list, so that a colour number is its index. Styles are
 * cached for each palette and pair of words; on a miss, the colours are decoded, swapped for
 * inverse text, and only then adjusted for contrast.
 */
import { contrastRatio } from '../../app/colors/color-palette.ts'
import type { TerminalTheme } from '../terminal-theme.ts'
import type { StyledRun } from './packed-rows.ts'

// xterm stores the style of a cell in two words: value and kind of a colour, and flags in the highest bits.
const KIND = 0x3000000
const RGB = 0x3000000
const INVERSE = 0x4000000
const BOLD = 0x8000000
const UNDERLINE = 0x10000000
const INVISIBLE = 0x40000000
const STRUCK = 0x80000000 | 0
/**
 * These two have the same bits as `INVERSE` and `BOLD`, but belong to the `bg` word; the flags
 * above are tested in `fg`.
 */
const ITALIC = 0x4000000
const DIM = 0x8000000

const NAMES = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const
const BRIGHT_NAMES = [
  'brightBlack',
  'brightRed',
  'brightGreen',
  'brightYellow',
  'brightBlue',
  'brightMagenta',
  'brightCyan',
  'brightWhite',
] as const
const LEVELS = [0, 95, 135, 175, 215, 255]
const MIN_CONTRAST = 7

export interface TerminalPalette {
  /** Indexed by the colour's number. */
  ansi: readonly string[]
  foreground: string
  /** The colour behind the transparent terminal. */
  background: string
}

const toHex = (value: number) => `#${value.toString(16).padStart(6, '0')}`
const isPlain = (color: string) => /^#[\da-f]{6}$/i.test(color)

export function buildTerminalPalette(theme: TerminalTheme, background: string): TerminalPalette {
  // Colour 208 is index 192 here: levels 5, 2 and 0, which give `#ff8700`.
  const cube = Array.from({ length: 216 }, (_, index) => {
    const [red, green, blue] = [Math.floor(index / 36), Math.floor(index / 6) % 6, index % 6]
    return toHex((LEVELS[red]! << 16) | (LEVELS[green]! << 8) | LEVELS[blue]!)
  })
  const greys = Array.from({ length: 24 }, (_, index) => toHex((8 + 10 * index) * 0x10101))
  const named = [...NAMES, ...BRIGHT_NAMES].map(name => theme[name])
  // The order matters: 16 + 216 + 24 entries cover each index from 0 to 255.
  return { ansi: [...named, ...cube, ...greys], foreground: theme.foreground, background }
}

/** Moves a text colour towards black or white until its contrast suffices. */
function ensureContrast(color: string, background: string): string {
  if (!isPlain(color) || !isPlain(background)) return color
  // Without a ratio, the colour counts as sufficient and stays as it is.
  const ratio = (text: string) => contrastRatio(text, background) ?? MIN_CONTRAST
  if (ratio(color) >= MIN_CONTRAST) return color
  const target = ratio('#ffffff') >= ratio('#000000') ? 255 : 0
  const channels = [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16))
  // Moves a tenth of the way at each step: a channel of 100 becomes 116 on its first step towards
  // 255.
  for (let step = 1; step <= 10; step++) {
    const [red, green, blue] = channels.map(value => Math.round(value + ((target - value) * step) / 10))
    const moved = toHex((red! << 16) | (green! << 8) | blue!)
    if (ratio(moved) >= MIN_CONTRAST) return moved
  }
  // Even the pure colour can miss the minimum; it is then the better of the two.
  return target ? '#ffffff' : '#000000'
}

function colorOf(word: number, { ansi }: TerminalPalette, isBold: boolean): string | null {
  // No kind means the default colour, both bits mean RGB, and one bit means an index into the
  // palette.
  const kind = word & KIND
  if (!kind) return null
  if (kind === RGB) return toHex(word & 0xffffff)
  const index = word & 0xff
  // Bold text uses the bright variants of the first eight colours.
  return ansi[isBold && index < 8 ? index + 8 : index]!
}

/**
 * A palette must not be changed in place, because its cached styles would stay.
 */
const styles = new WeakMap<TerminalPalette, Map<string, string>>()

/** Inline CSS for a run; empty for plain text. */
export function styleOfRun({ fg, bg }: Pick<StyledRun, 'fg' | 'bg'>, palette: TerminalPalette): string {
  if (!fg && !bg) return ''
  let known = styles.get(palette)
  if (!known) styles.set(palette, (known = new Map()))
  const key = `${fg},${bg}`
  let style = known.get(key)
  if (style === undefined) known.set(key, (style = buildStyle(fg, bg, palette)))
  return style
}
function buildStyle(fg: number, bg: number, palette: TerminalPalette): string {
  let color = colorOf(fg, palette, (fg & BOLD) !== 0)
  let ground = colorOf(bg, palette, false)
  // Defaults are filled in here, because inverse text without colours still needs both.
  if (fg & INVERSE) [color, ground] = [ground ?? palette.background, color ?? palette.foreground]
  color = ensureContrast(color ?? palette.foreground, ground ?? palette.background)
  // Both go into one property, because a second `text-decoration` would replace the first.
  const lines = [fg & UNDERLINE && 'underline', fg & STRUCK && 'line-through'].filter(Boolean)
  return [
    color !== palette.foreground && `color:${color}`,
    ground && `background:${ground}`,
    fg & BOLD && 'font-weight:bold',
    bg & ITALIC && 'font-style:italic',
    bg & DIM && 'opacity:0.5',
    fg & INVISIBLE && 'visibility:hidden',
    lines.length && `text-decoration:${lines.join(' ')}`,
  ]
    .filter(Boolean)
    .join(';')
}
