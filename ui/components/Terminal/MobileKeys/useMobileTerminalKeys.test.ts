import { expect, test } from 'vitest'
import { mobileKeyInput, withCtrl } from './useMobileTerminalKeys.ts'

test('keys of the bar are sent as programs expect them', () => {
  expect(mobileKeyInput('up', false)).toBe('\x1b[A')
  expect(mobileKeyInput('left', true)).toBe('\x1bOD')
  expect(mobileKeyInput('ctrl-c', false)).toBe('\x03')
  expect(['c', 'D', '[', ' ', '?', '1'].map(withCtrl)).toEqual(['\x03', '\x04', '\x1b', '\0', '\x7f', '1'])
})
