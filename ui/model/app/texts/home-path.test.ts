import { expect, test } from 'vitest'
import { abbreviateHomePath } from './home-path.ts'

test.each([
  ['/home/ann/src', '/home/ann', '~/src'],
  ['/home/ann/', '/home/ann/', '~'],
  ['/home/ann2/x', '/home/ann', '/home/ann2/x'],
  ['/home/Ann/x', '/home/ann', '/home/Ann/x'],
  ['/x', '/', '/x'],
  ['C:\\Users\\Ann\\src', 'c:\\users\\ann\\', '~\\src'],
  ['\\\\?\\C:\\Users\\Ann\\src', 'C:/Users/Ann', '~\\src'],
  ['D:\\Users\\Ann', 'C:\\Users\\Ann', 'D:\\Users\\Ann'],
])('%s with the home folder %s is shown as %s', (path, home, text) => {
  expect(abbreviateHomePath(path, home)).toBe(text)
})
