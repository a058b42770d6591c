/*
 * Checks that a selection of the whole content is read from all four messages, although the page
 * holds only two paragraphs, and that a smaller selection yields null.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { useWholeTranscript } from './useWholeTranscript.ts'

test('Ctrl+A selects a whole thread, also the turns that are not in the page', () => {
  document.body.innerHTML = '<div><p>third</p><p>fourth</p></div>'
  const content = document.querySelector<HTMLElement>('div')!
  const messages = ['first', 'second', 'third', 'fourth'].map(
    copyText => ({ metadata: { copyText } }) as UiMessage,
  )
  const { readWhole, selectAll } = useWholeTranscript(shallowRef(content), () => messages)
  selectAll(new KeyboardEvent('keydown'))
  expect(readWhole(getSelection()!.getRangeAt(0))).toBe('first\n\nsecond\n\nthird\n\nfourth')
  // This range starts and ends in the first paragraph instead of the content element, so it counts
  // as a part.
  getSelection()!.selectAllChildren(content.firstElementChild!)
  expect(readWhole(getSelection()!.getRangeAt(0))).toBeNull()
})
