import { expect, test } from 'vitest'
import type { PendingAnswer } from './pending-requests.ts'
import { PendingRequests } from './pending-requests.ts'

const NO = { outcome: 'selected', optionId: 'no' }
test.each<[string, Partial<PendingAnswer>, object]>([
  ['who takes a request away says no to it, and the agent goes on', { action: 'cancel' }, NO],
  [
    'a no allows nothing, whatever it names',
    { action: 'decline', optionId: 'yes' },
    { outcome: 'cancelled' },
  ],
  ['a turn that ends is told as that', { action: 'cancel', by: 'turn' }, { outcome: 'cancelled' }],
])('%s', async (_, answer, outcome) => {
  const requests = new PendingRequests(event => {
    if (event.kind === 'permission-request')
      setImmediate(() => requests.answer(event.requestId, { action: 'accept', answers: {}, ...answer }))
  })
  const options = [
    { optionId: 'yes', name: 'Allow', kind: 'allow_once' as const },
    { optionId: 'no', name: 'Reject', kind: 'reject_once' as const },
  ]
  const asked = { sessionId: 's', toolCall: { toolCallId: 'call', title: 'Edit' }, options }
  expect(await requests.askPermission(asked)).toEqual({ outcome })
})
