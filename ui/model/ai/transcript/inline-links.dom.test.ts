/*
 * Runs plain text through the linking with every path said to exist, and checks the link's text,
 * path and line for three ways of writing a line number, one after a Windows path with a space.
 */
import { expect, test } from 'vitest'
import { linkifyRenderedMarkdown } from './inline-links.ts'

test.each([
  ['see src/a.ts:3', 'src/a.ts:3', '/shop/src/a.ts', '3'],
  ['Program.cs(12,5): error CS1002', 'Program.cs(12,5)', '/shop/Program.cs', '12'],
  ['thrown in C:\\Ana Maria\\Cart.cs:line 7', 'C:\\Ana Maria\\Cart.cs:line 7', 'C:\\Ana Maria\\Cart.cs', '7'],
])('an answer with %j leads to the file', (answer, text, path, line) => {
  const root = document.createElement('p')
  root.textContent = answer
  linkifyRenderedMarkdown(root, ['/shop'], () => true)
  const link = root.querySelector('a')!
  expect([link.textContent, link.dataset.path, link.dataset.line]).toEqual([text, path, line])
})
