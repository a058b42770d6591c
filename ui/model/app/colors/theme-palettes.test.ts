/*
 * Tests the colour helpers of both modules: finding the nearest palette name, reading hex colours,
 * building palettes, darkening, and validating the chosen accent colour.
 */
import { expect, test } from 'vitest'
import {
  buildPaletteFromHex,
  adjustColorForScheme,
  contrastRatio,
  CONTRAST_BACKGROUNDS,
  hexToRgba,
  normalizeHexColor,
} from './color-palette.ts'
import {
  nearestPaletteColorName,
  normalizePrimaryColor,
  normalizePrimaryColorChoice,
} from './theme-palettes.ts'

// The first colour is found in the table of system accents once trimmed and in lower case. The
// next three are compared by distance.
test.each([
  ['#3584E4 ', 'blue'],
  ['#f00', 'orvo'],
  ['#fff', 'purple'],
  ['#808080', 'stone'],
  ['red', null],
  ['#12345', null],
])('the colour nearest to "%s" is %s', (hex, name) => expect(nearestPaletteColorName(hex)).toBe(name))

test.each([
  ['abc', '#AABBCC'],
  [' #AbCdEf ', '#ABCDEF'],
  ['#abcd', null],
  ['', null],
  [7, null],
])('%o is the colour %s', (value, hex) => expect(normalizeHexColor(value)).toBe(hex))

// The original colour must appear exactly once, in lower case, among eleven different steps.
test('a palette contains the colour that it was made from', () => {
  const scale = buildPaletteFromHex('#F2852B')!
  expect(Object.values(scale).filter(color => color === '#f2852b')).toHaveLength(1)
  expect(new Set(Object.values(scale)).size).toBe(11)
  expect(buildPaletteFromHex('#fff')).toBeNull()
})

test('a light colour is only darkened for the light scheme', () => {
  const yellow = '#FCD34D'
  expect(adjustColorForScheme(yellow, 'dark')).toBe(yellow)
  const ratio = contrastRatio(adjustColorForScheme(yellow, 'light'), CONTRAST_BACKGROUNDS.light)!
  expect(ratio).toBeGreaterThanOrEqual(3)
  // The upper limit shows that the colour isn't darkened much more than needed.
  expect(ratio).toBeLessThan(3.1)
  expect(hexToRgba('#FB7185', 2)).toBe('rgba(251, 113, 133, 1)')
})

// `normalizePrimaryColor` must return a real palette name, so it replaces "system" with the
// default.
test('"system" is a valid choice, but not a colour', () => {
  expect(normalizePrimaryColor('system')).toBe('orvo')
  expect(normalizePrimaryColorChoice('system')).toBe('system')
})
