/*
 * Runs small generated images through classification and then through the choice of a tile, in the
 * dark scheme. The settings `light` and `none` must win over every kind of logo.
 */
import { expect, test } from 'vitest'
import { classifyLogoPixels, logoTileBackground } from './logo-classification.ts'

type Color = [r: number, g: number, b: number, a: number]
/**
 * An alpha of 0 in the border rules out `fullBleed`, and only the four centre pixels are then
 * counted.
 */
const CLEAR: Color = [0, 0, 0, 0]
/** A 4 × 4 image with a border around the centre. */
const image = (border: Color, center: Color) =>
  Array.from({ length: 16 }, (_, i) => ([5, 6, 9, 10].includes(i) ? center : border)).flat()

// Red has a saturation of 100, which is capped at 55. Grey has no hue, so it gets the neutral
// tile.
test.each([
  ['fullBleed', image([20, 90, 200, 255], CLEAR), 'transparent'],
  ['dark', image(CLEAR, [10, 10, 10, 255]), 'var(--color-neutral-100)'],
  ['light', image(CLEAR, [250, 250, 250, 255]), 'var(--color-neutral-900)'],
  ['colored', image(CLEAR, [255, 0, 0, 255]), 'hsl(0 55% 15%)'],
  ['colored', image(CLEAR, [128, 128, 128, 255]), 'var(--ui-bg-elevated)'],
])('a %s logo gets a tile that it is visible on', (kind, pixels, tile) => {
  const classification = classifyLogoPixels(pixels, 4, 4)
  expect(classification.kind).toBe(kind)
  expect(logoTileBackground(classification, 'auto', 'dark')).toBe(tile)
  expect(logoTileBackground(classification, 'light', 'dark')).toBe('var(--color-neutral-100)')
  expect(logoTileBackground(classification, 'none', 'dark')).toBe('transparent')
})
