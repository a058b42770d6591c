import { expect, test } from 'vitest'
import { unmarkText } from './editor-focus.ts'

test('clears selected text, but not the cursor of a focused editor', () => {
  document.body.innerHTML = '<p>marked</p><div contenteditable="true"><p>written</p></div>'
  const [marked, written] = document.querySelectorAll('p')
  getSelection()!.selectAllChildren(marked!)
  unmarkText()
  expect(getSelection()!.rangeCount).toBe(0)
  getSelection()!.collapse(written!.firstChild, 3)
  unmarkText()
  expect(getSelection()!.anchorOffset).toBe(3)
})
