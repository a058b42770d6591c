/*
 * Checks that the same request stays shown while the list around it changes, first because it has
 * the focus and then because the user navigated to it. Each call of ask replaces the permissions
 * and reads the result at once.
 */
import type { PendingPermission, PendingQuestion } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { ref, shallowRef } from 'vue'
import { useAttentionItems } from './useAttentionItems.ts'

const permission = (requestId: string) => ({ requestId, options: [] }) as unknown as PendingPermission
const question = { requestId: 'question' } as PendingQuestion

test('the request in use stays shown while others are added or removed before it', () => {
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
  // From here on, the request doesn't have the focus.
  isTaken.value = false
  expect(ask()).toBe('question')
  expect(ask('a', 'b', 'c')).toBe('a')
  nav.value.onNext()
  // The place moves from 1 to 0 along with b.
  expect(ask('b', 'c')).toBe('b')
  focusRequest('c')
  // c was at place 1. With c gone, that place holds the question.
  expect(ask('b')).toBe('question')
})
