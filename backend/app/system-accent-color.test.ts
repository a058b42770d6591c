import { expect, test } from 'vitest'
import { readPortalColor, readRegistryColor } from './system-accent-color.ts'

test.each([
  ['(<<(0.20784313725490197, 0.5176470588235295, 0.8941176470588236)>>,)', '#3584e4'],
  ['(<<(1.0, 0.0, 5e-1)>>,)', '#ff0080'],
  ['(<<(-1.0, -1.0, -1.0)>>,)', null],
  ['', null],
])('reads the colour in %s', (answer, color) => {
  expect(readPortalColor(answer)).toBe(color)
})

test('reads the colour from the Windows registry, whose bytes are in reverse order', () => {
  const answer = 'HKEY_CURRENT_USER\\Software\r\n    AccentColor    REG_DWORD    0xffd77800\r\n\r\n'
  expect(readRegistryColor(answer)).toBe('#0078d7')
  expect(readRegistryColor('ERROR: The system was unable to find the key.')).toBe(null)
})
