import { expect, test } from 'vitest'
import { unmarkText } from './editor-focus.ts'

test('marked text is let go, but no caret of who writes on in an editor by then', () => {
  document.body.innerHTML = '<p>marked</p><div contenteditable="true"><p>written</p></div>'
  const [marked, written] = document.querySelectorAll('p')
  getSelection()!.selectAllChildren(marked!)
  unmarkText()
  expect(getSelection()!.rangeCount).toBe(0)
  getSelection()!.collapse(written!.firstChild, 3)
  unmarkText()
  expect(getSelection()!.anchorOffset).toBe(3)
})
