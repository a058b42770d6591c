/*
 * Runs the scroll composable in a component that renders nothing, gives it a detached element as
 * its scroller, and checks that a new user message leaves the position alone.
 */
import { mount } from '@vue/test-utils'
import { ref } from 'vue'
import { expect, test } from 'vitest'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { useTranscriptScroll } from './useTranscriptScroll.ts'

test('a prompt from another device does not scroll a transcript that is scrolled up', async () => {
  const messages = ref<UiMessage[]>([])
  let scroll!: ReturnType<typeof useTranscriptScroll>
  const view = mount({
    setup() {
      scroll = useTranscriptScroll({
        messages: () => messages.value,
        status: () => 'ready',
      })
      return () => null
    },
  })
  const scroller = document.createElement('div')
  // A detached element has no layout, so both heights are set by hand. The end is then at 900 -
  // 100 = 800, far below offset 40.
  Object.defineProperties(scroller, { scrollHeight: { value: 900 }, clientHeight: { value: 100 } })
  scroll.scrollRef.value = scroller
  scroll.scrollToOffset(40)
  messages.value.push({ id: 'said', role: 'user', parts: [], metadata: {} })
  // Following new output is put off to a later tick, so a wrong scroll would show only after a
  // wait.
  await new Promise(done => setTimeout(done, 50))
  expect(scroller.scrollTop).toBe(40)
  view.unmount()
})
