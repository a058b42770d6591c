/*
 * Derives a terminal's colours from a scheme, an accent and a grey tone. Red to cyan and their
 * bright forms come from a fixed table for each scheme. Black, white, the foreground and the
 * scrollbar come from the grey palette, the cursor and the selection from the accent. Nothing is
 * kept between calls, so a changed setting needs a new call.
 */
import type { NeutralTone } from '@shared/settings/app-settings.ts'
import { buildPaletteFromHex, hexToRgba } from '../app/colors/color-palette.ts'
import { NEUTRAL_TONE_PALETTES, type PaletteStep } from '../app/colors/theme-palettes.ts'

const ANSI = {
  dark: {
    red: '#cc0000',
    green: '#4e9a06',
    yellow: '#c4a000',
    blue: '#3465a4',
    magenta: '#75507b',
    cyan: '#06989a',
    brightRed: '#ef2929',
    brightGreen: '#8ae234',
    brightYellow: '#fce94f',
    brightBlue: '#729fcf',
    brightMagenta: '#ad7fa8',
    brightCyan: '#34e2e2',
  },
  light: {
    red: '#cf222e',
    green: '#116329',
    yellow: '#b45309',
    blue: '#0969da',
    magenta: '#8250df',
    cyan: '#1b7c83',
    brightRed: '#a40e26',
    brightGreen: '#1a7f37',
    brightYellow: '#a16207',
    brightBlue: '#218bff',
    brightMagenta: '#a475f9',
    brightCyan: '#3192aa',
  },
}

/** The terminal's colours, derived from the theme's scheme, accent and grey tone. */
export function terminalThemeFor(scheme: 'dark' | 'light', accent: string, tone: NeutralTone = 'neutral') {
  const grey = NEUTRAL_TONE_PALETTES[tone].colors
  // Falls back to the accent itself when it gives no palette or the palette lacks the step, so the
  // cursor and selection still get a value.
  const accentStep = (step: PaletteStep) => buildPaletteFromHex(accent)?.[step] ?? accent
  const isDark = scheme === 'dark'
  const selection = isDark ? hexToRgba(accent, 0.25) : hexToRgba(accentStep('500'), 0.3)
  const slider = (alpha: number) => hexToRgba(grey[isDark ? '400' : '500'], alpha)
  // The background has zero alpha in both schemes, so it carries no colour of its own.
  return {
    ...ANSI[scheme],
    background: isDark ? '#00000000' : '#ffffff00',
    cursorAccent: isDark ? '#000000' : '#ffffff',
    cursor: isDark ? accent : accentStep('700'),
    selectionBackground: selection,
    selectionInactiveBackground: selection,
    foreground: grey[isDark ? '200' : '800'],
    black: grey[isDark ? '700' : '800'],
    brightBlack: grey[isDark ? '500' : '600'],
    // Text is darkened for contrast when needed, but box-drawing characters keep this colour and also appear on coloured
    // backgrounds.
    white: grey['300'],
    brightWhite: grey[isDark ? '100' : '200'],
    scrollbarSliderBackground: slider(isDark ? 0.42 : 0.45),
    scrollbarSliderHoverBackground: slider(isDark ? 0.62 : 0.65),
    scrollbarSliderActiveBackground: slider(0.74),
  }
}
/**
 * Follows the returned object, so a colour added there becomes part of the type.
 */
export type TerminalTheme = ReturnType<typeof terminalThemeFor>
