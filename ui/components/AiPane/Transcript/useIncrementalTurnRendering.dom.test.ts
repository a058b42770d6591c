/*
 * Checks which range of messages is rendered while a long thread opens, is searched and is
 * followed again, and that a selection outlives a new rendering of its text. The range is read
 * from the two computed indexes, so no turns need to be drawn.
 */
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { expect, test } from 'vitest'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { keepSelection } from '../Markdown/keep-selection.ts'
import { useIncrementalTurnRendering } from './useIncrementalTurnRendering.ts'

test('jumping far up a long thread renders only the turns around the target', async () => {
  // Even indexes are prompts, so a turn is two messages. The first four turns begin at 2000 - 8 =
  // 1992, and the full ten at 1980.
  const messages = Array.from(
    { length: 2000 },
    (_, i) => ({ id: `m${i}`, role: i % 2 ? 'assistant' : 'user' }) as UiMessage,
  )
  const scroller = document.createElement('div')
  const isPinned = ref(true)
  const scope = effectScope()
  const { ensureTurnRendered, renderFrom, renderTo } = scope.run(() =>
    useIncrementalTurnRendering({
      messages: () => messages,
      sessionKey: () => 'a',
      scrollRef: shallowRef(scroller),
      isPinned,
    }),
  )!
  const drawn = () => [renderFrom.value, renderTo.value]
  expect(drawn()).toEqual([1992, Infinity])
  await expect.poll(drawn).toEqual([1980, Infinity])

  isPinned.value = false
  await nextTick()
  expect(ensureTurnRendered('m1981')).toBe(true)
  expect(ensureTurnRendered('m1971')).toBe(false)
  expect(drawn()).toEqual([1966, Infinity])
  // The turn begins at 700. Two turns before it give 696, and ten after it give 720, which is far
  // above the rendered part, so the end is cut off there.
  expect(ensureTurnRendered('m701')).toBe(false)
  expect(drawn()).toEqual([696, 720])
  scroller.dispatchEvent(new KeyboardEvent('keydown', { key: 'Home' }))
  expect(drawn()).toEqual([0, 20])
  expect(ensureTurnRendered('m1999')).toBe(false)
  expect(drawn()).toEqual([1994, Infinity])

  ensureTurnRendered('m1')
  isPinned.value = true
  await nextTick()
  expect(drawn()).toEqual([1980, Infinity])
  scope.stop()
})

test('a selection survives when its text is rendered again', () => {
  const text = document.body.appendChild(document.createElement('p'))
  text.textContent = 'See the big cart'
  // Characters 8 to 11 are "big". Afterwards the word is in another text node, but at the same
  // distance from the start of the paragraph.
  getSelection()!.setBaseAndExtent(text.firstChild!, 8, text.firstChild!, 11)
  const selectAgain = keepSelection(text)
  text.innerHTML = 'See <b>the</b> big cart, and more'
  selectAgain()
  expect(getSelection()!.toString()).toBe('big')
})
