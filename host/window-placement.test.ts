import { expect, test } from 'vitest'
import { fitToScreen } from './window-placement.ts'

const screen = { x: 0, y: 30, width: 1366, height: 738 }
test.each([
  ['fits', [100, 50, 1200, 700], [100, 50, 1200, 700]],
  ['larger than the screen', [40, 40, 1600, 980], [0, 30, 1366, 738]],
  ['on a screen that has gone', [3000, 200, 1200, 600], [166, 168, 1200, 600]],
  ['above and left of the screen', [-500, -20, 1200, 600], [0, 30, 1200, 600]],
])('a window that %s is wholly seen', (_, given, seen) => {
  const bounds = ([x, y, width, height]: number[]) => ({ x, y, width, height }) as typeof screen
  expect(fitToScreen(bounds(given), screen)).toEqual(bounds(seen))
})
