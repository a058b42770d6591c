import { expect, test, vi } from 'vitest'

test.each([
  ['a touch screen', true, ''],
  ['a computer', false, ' (Ctrl+Enter to post)'],
])('a placeholder on %s names only keys that are there', async (_, isTouch, hint) => {
  vi.resetModules()
  vi.stubGlobal('matchMedia', (query: string) => ({
    matches: isTouch && query === '(pointer: coarse)',
    addEventListener() {},
    removeEventListener() {},
  }))
  const { useKeyHint } = await import('./shortcut-labels.ts')
  expect(useKeyHint()('submitTaskComment', 'post')).toBe(hint)
})
