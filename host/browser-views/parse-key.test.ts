/*
 * Checks how key texts are split and named, with a plus sign as separator and as key, and which
 * texts are refused.
 */
import { expect, test } from 'vitest'
import { parseKey } from './parse-key.ts'

test.each([
  ['ctrl+shift+a', 'a', ['Control', 'Shift']],
  ['Cmd + Return', 'Enter', ['Meta']],
  ['f5', 'F5', []],
  ['+', '+', []],
  ['ctrl++', '+', ['Control']],
])('%s is %s with %j', (text, key, modifiers) => expect(parseKey(text)).toEqual({ key, modifiers }))

test.each([
  ['hyper+a', 'Unknown modifier "hyper" in "hyper+a"'],
  [' + + ', 'Invalid key " + + "'],
])('%s is refused', (text, message) => expect(() => parseKey(text)).toThrow(message))
