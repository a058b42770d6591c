/*
 * Checks key lookup on a small keyboard map of keycodes to keysyms without and with Shift.
 */
import { expect, test } from 'vitest'
import { findKey } from './display-shortcut.ts'

/** On a French keyboard digits need Shift. */
const keyboard = new Map([
  [10, [0x26, 0x31]],
  [39, [0x73, 0x53]],
  [75, [0xffc6, 0xffc6]],
  [107, [0xff61, 0xff15]],
])

// Masks are combined bits: Ctrl 4 and Shift 1 give 5. The digit 1 is found only at the Shift
// level, yet adds no Shift.
test.each([
  ['Mod+Shift+PrintScreen', { key: 107, modifiers: 5 }],
  ['Ctrl+Alt+S', { key: 39, modifiers: 12 }],
  ['Meta+1', { key: 10, modifiers: 0x40 }],
  ['F9', { key: 75, modifiers: 0 }],
  ['Alt+Ж', null],
])('finds the key of %s', (binding, found) => expect(findKey(binding, keyboard)).toEqual(found))
