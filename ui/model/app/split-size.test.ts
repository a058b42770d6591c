import { expect, test } from 'vitest'
import {
  clampSplitSizeToLimits,
  resolveSplitPanelKey,
  snapSplitSize,
  type SplitMetrics,
} from './split-size.ts'

const metrics: SplitMetrics = { unit: '%', axis: 1000, divider: 1, min: 10, max: 90, snapPoints: [25] }

test.each([
  [25.5, 25],
  [26.5, 26.5],
  [95, 90],
])('a drag to %s %% ends at %s %%', (wanted, size) => expect(snapSplitSize(wanted, 12, metrics)).toBe(size))

test.each([
  ['ArrowRight', false, 22, 25],
  ['ArrowRight', false, 25, 30],
  ['ArrowRight', true, 25, 45],
  ['ArrowLeft', false, 12, 10],
  ['ArrowLeft', false, 10, null],
  ['ArrowUp', false, 50, null],
  ['Home', false, 50, 10],
  ['End', false, 50, 90],
])('%s (shift: %s) at %s %% moves to %s', (key, shift, size, next) =>
  expect(resolveSplitPanelKey(key, shift, size, metrics, { vertical: false, primaryEnd: false })).toBe(next),
)

test('a panel at the end grows in the opposite direction, and steps in pixels depend on the whole length', () => {
  const px: SplitMetrics = { ...metrics, unit: 'px', min: 100, max: undefined, snapPoints: [] }
  const end = { vertical: false, primaryEnd: true }
  expect(resolveSplitPanelKey('ArrowLeft', false, 300, px, end)).toBe(350)
  expect(resolveSplitPanelKey('End', false, 300, px, end)).toBeNull()
  expect(clampSplitSizeToLimits(5, 30, 20)).toBe(30)
})
