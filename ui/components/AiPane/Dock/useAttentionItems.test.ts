import type { PendingPermission, PendingQuestion } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { ref, shallowRef } from 'vue'
import { useAttentionItems } from './useAttentionItems.ts'

const permission = (requestId: string) => ({ requestId, options: [] }) as unknown as PendingPermission
const question = { requestId: 'question' } as PendingQuestion

test('what the person has gone to or answers stays there while other requests come and go before it', () => {
  const permissions = shallowRef<PendingPermission[]>([])
  const isTaken = ref(true)
  const { focusRequest, nav, requestId } = useAttentionItems({
    permissions: () => permissions.value,
    plan: () => null,
    questions: () => [question],
    isTaken: () => isTaken.value,
  })
  const ask = (...ids: string[]) => {
    permissions.value = ids.map(permission)
    return requestId.value
  }
  expect(ask('a')).toBe('question')
  expect(ask('a', 'b')).toBe('question')
  // Nobody is there any more.
  isTaken.value = false
  expect(ask()).toBe('question')
  expect(ask('a', 'b', 'c')).toBe('a')
  nav.value.onNext()
  expect(ask('b', 'c')).toBe('b')
  focusRequest('c')
  expect(ask('b')).toBe('question')
})
