/*
 * Drives `PendingRequests` through its event callback: the tests take a request from the event,
 * and two of them answer it by its id. The event is sent before `askPermission` returns its
 * promise, so a test can look at it without waiting.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { expect, test } from 'vitest'
import type { PendingAnswer } from './pending-requests.ts'
import { PendingRequests } from './pending-requests.ts'

const NO = { outcome: 'selected', optionId: 'no' }
// A dismissal has no `optionId`, so the option of kind `reject_once` is chosen. The decline
// searches only the reject options, where `yes` isn't found. With `by: 'turn'`, no option is
// looked for.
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
    // The callback also gets the event that reports the answer, which must not be answered again.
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

// In the form with brackets, only the name of the app's own server leads to a display title.
test.each([
  ['mcp__shelf-6a__find_book', 'Find Book'],
  ['ask_orvo (velmora-thread-0a1b2c MCP Server)', 'Ask Orvo'],
  ['ask_orvo (shelf MCP Server)', undefined],
  ['npm test', undefined],
  ['Edit', undefined],
])('the request "%s" is shown as %s', (title, toolDisplayTitle) => {
  const told: AiSessionEvent[] = []
  const requests = new PendingRequests(event => told.push(event))
  void requests.askPermission({ sessionId: 's', toolCall: { toolCallId: 'call', title }, options: [] })
  // The event lacks the key if there are no words for the tool. The undefined before the spread
  // supplies it for the comparison.
  expect([{ toolDisplayTitle: undefined, ...told[0] }]).toMatchObject([
    { toolTitle: title, toolDisplayTitle },
  ])
})

test('questions in a request for permission are asked as such, and answered along with it', async () => {
  const told: AiSessionEvent[] = []
  const requests = new PendingRequests(event => told.push(event))
  const ask = (...questions: object[]) => ({
    sessionId: 's',
    toolCall: { toolCallId: 'ask', title: 'Ask user 2 questions', rawInput: { questions } },
    options: [
      { optionId: 'proceed_once', name: 'Submit', kind: 'allow_once' as const },
      { optionId: 'cancel', name: 'Cancel', kind: 'reject_once' as const },
    ],
  })
  const options = [{ label: 'npm', description: 'As before' }, { label: 'pnpm' }]
  const asked = requests.askPermission(
    ask(
      { question: 'Which tool?', header: 'Tool', options },
      { question: 'Where?', header: 'Place', multiSelect: true, options },
      { question: 'Why?', header: 'Reason', options },
    ),
  )
  const [request] = told
  if (request?.kind !== 'question-request') throw new Error('No question was asked.')
  expect(request.questions[0]).toMatchObject({ question: 'Which tool?', type: 'single-select', options })
  // Keys are positions of questions, and `-other` adds a text to the choice. So question 1 becomes
  // "npm, pnpm, yarn", and question 2, whose choice is null, keeps only "Speed".
  const answers = { '0': 'pnpm', '1': ['npm', 'pnpm'], '1-other': 'yarn', '2': null, '2-other': 'Speed' }
  requests.answer(request.requestId, { action: 'accept', answers })
  // The answer names no option, so accepting selects the one of kind `allow_once`.
  expect(await asked).toEqual({
    outcome: { outcome: 'selected', optionId: 'proceed_once' },
    answers: { '0': 'pnpm', '1': 'npm, pnpm, yarn', '2': 'Speed' },
  })
})
