import { expect, test } from 'vitest'
import type { PendingAnswer } from './pending-requests.ts'
import { PendingRequests } from './pending-requests.ts'

const NO = { outcome: 'selected', optionId: 'no' }
test.each<[string, Partial<PendingAnswer>, object]>([
  ['a dismissed request is rejected, and the agent continues', { action: 'cancel' }, NO],
  [
    'a decline that names an "allow" option allows nothing',
    { action: 'decline', optionId: 'yes' },
    { outcome: 'cancelled' },
  ],
  ['the end of a turn cancels the request', { action: 'cancel', by: 'turn' }, { outcome: 'cancelled' }],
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
