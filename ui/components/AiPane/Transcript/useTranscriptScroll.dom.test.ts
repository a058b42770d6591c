import { mount } from '@vue/test-utils'
import { nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { useTranscriptScroll } from './useTranscriptScroll.ts'

test('a prompt leads to the end when it is sent, not when its turn comes after a while', async () => {
  const messages = ref<UiMessage[]>([])
  let scroll!: ReturnType<typeof useTranscriptScroll>
  const view = mount({
    setup() {
      scroll = useTranscriptScroll({
        messages: () => messages.value,
        status: () => 'ready',
        lastUserTurnId: () => messages.value.at(-1)?.id ?? null,
      })
      return () => null
    },
  })
  const scroller = document.createElement('div')
  Object.defineProperties(scroller, { scrollHeight: { value: 900 }, clientHeight: { value: 100 } })
  scroll.scrollRef.value = scroller
  scroll.scrollToOffset(40, false)
  const say = async (id: string, queueKind?: 'steer') => {
    messages.value.push({ id, role: 'user', parts: [], metadata: { queueKind } })
    await nextTick()
    await nextTick()
    return scroller.scrollTop
  }
  expect(await say('steered', 'steer')).toBe(40)
  expect(await say('sent')).toBe(800)
  view.unmount()
})
