/*
 * Checks the drawn keys for both platforms, including that Mod and Meta together give a single ⌘
 * on a Mac.
 */
import { expect, test } from 'vitest'
import { getShortcutKeyCaps } from './labels.ts'

test.each([
  ['Mod+Shift+Enter', ['Ctrl', 'Shift', '↩'], ['⇧', '⌘', '↩']],
  ['Mod+Meta+K', ['Ctrl', 'Meta', 'K'], ['⌘', 'K']],
  ['', [], []],
  [null, [], []],
])('%s is drawn as %j, on a Mac as %j', (binding, other, mac) => {
  expect(getShortcutKeyCaps(binding, 'other')).toEqual(other)
  expect(getShortcutKeyCaps(binding, 'mac')).toEqual(mac)
})
