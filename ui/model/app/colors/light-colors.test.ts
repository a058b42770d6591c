/*
 * Tests how colours are adapted to the light scheme: the palette steps written to CSS, the accent
 * step of a custom palette, the conversion from HSL, and the colours of git lanes. Readability is
 * checked by measuring contrast, not by comparing with fixed colours.
 */
import { expect, test } from 'vitest'
import { buildPaletteFromHex, CONTRAST_BACKGROUNDS, contrastRatio } from './color-palette.ts'
import { adjustTileColorForScheme, hslToHex, lightAccentStep, lightColorStepsCss } from './light-colors.ts'

test('each role uses the palette step that is readable on a light background', () => {
  // Just two rules result: "#123456" isn't the name of a palette, and the neutral role is skipped.
  const colors = { primary: 'orvo', success: 'green', info: '#123456', neutral: 'neutral' }
  expect(lightColorStepsCss(colors)).toBe(`:where(:root:not(.dark)) {
  --ui-primary: var(--ui-color-primary-600);
  --ui-success: var(--ui-color-success-700);
}`)
  const palette = buildPaletteFromHex('#ffd60a')!
  expect(contrastRatio(palette[lightAccentStep(palette)], '#FFFFFF')).toBeGreaterThanOrEqual(4.5)
})

// A hue of -120 must wrap around to 240, which is blue.
test.each([
  [{ h: 0, s: 100, l: 50 }, '#ff0000'],
  [{ h: -120, s: 100, l: 25 }, '#000080'],
  [{ h: 180, s: 50, l: 50 }, '#40bfbf'],
])('%j is %s', (color, hex) => {
  expect(hslToHex(color)).toBe(hex)
})

test('a git lane and the text of its badge stay readable in the light scheme', () => {
  // Reads hue, saturation and lightness back from the returned `hsl(…)` text.
  const read = (text: string) => {
    const [h, s, l] = text.match(/[\d.]+/g)!.map(Number)
    return { h: h!, s: s!, l: l! }
  }
  for (let hue = 0; hue < 360; hue += 15) {
    const lane = read(adjustTileColorForScheme(`hsl(${hue}, 70%, 60%)`, 'light', 'lane'))
    expect(lane.l).toBeLessThanOrEqual(42)
    expect(contrastRatio(hslToHex(lane), CONTRAST_BACKGROUNDS.light)).toBeGreaterThanOrEqual(3)
    expect(
      read(adjustTileColorForScheme(`hsl(${hue}, 70%, 60%)`, 'light', 'badgeText')).l,
    ).toBeLessThanOrEqual(lane.l)
  }
  // The dark scheme, and text that isn't in HSL notation, must come back unchanged.
  for (const [text, scheme] of [
    ['hsl(10 70% 60%)', 'dark'],
    ['#abcdef', 'light'],
  ] as const)
    expect(adjustTileColorForScheme(text, scheme, 'lane')).toBe(text)
})
