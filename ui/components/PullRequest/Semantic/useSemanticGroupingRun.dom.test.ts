/*
 * Tests the grouping run composable against a fake backend by starting a run, emitting session
 * events for its key and checking the resulting status. The module variables `status` and `stored`
 * decide what the backend and the store report, so a test sets them before the event that makes
 * the composable read them. Reminders are collected in a list, which shows how often the agent was
 * prompted.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import { effectScope } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const backend = new FakeBackend()
const view = { threadId: 't', backendSessionId: 's', viewEpoch: 1, revision: 1, turns: [], link: null }
let status = 'streaming'
Object.assign(backend.answers, {
  set_ai_event_interest: () => null,
  get_ai_session_view: () => ({ ...view, status }),
  find_pull_request_semantic_grouping_run: () => null,
  cancel_pull_request_semantic_grouping: () => null,
})
await backend.openPage()
const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
// The composable registers an `onReady` callback during setup and calls the returned function on
// disposal, so the stub must return a function.
Object.assign(getActivePlatformAdapter(), { connectivity: { onReady: () => () => {} } })
const { useSemanticGroupingRun } = await import('./useSemanticGroupingRun.ts')

let stored: { threadId: string } | null
let reminders: string[]
function open() {
  return effectScope().run(() =>
    useSemanticGroupingRun({
      binding: () => ({ cwd: '/app', repoFullName: 'acme/app', number: 1 }) as never,
      loadStored: async () => stored as never,
      hasStored: () => stored !== null,
      sendFollowUp: async threadId => reminders.push(threadId) > 0,
    }),
  )!
}
async function tell(...events: Partial<AiSessionEvent>[]): Promise<void> {
  for (const event of events) {
    // Handling an event awaits the stored grouping, so the promises are flushed before the next
    // event is sent.
    backend.emit('ai-session:event', { sessionKey: 's', event })
    await flushPromises()
  }
}
const start = async () => ({ threadId: 't', sessionKey: 's' })
const tool = (toolName: string, input = '{}') =>
  ({ kind: 'tool-start', toolId: toolName, toolName, input }) as const
beforeEach(() => {
  status = 'streaming'
  stored = null
  reminders = []
})

test('an agent that ends without reporting its groups is reminded once', async () => {
  const run = open()
  await run.startWith(start, false)
  await flushPromises()
  const progress = (percent: number) =>
    tool('mcp__velmora-thread-1__report_grouping_progress', `{"percent":${percent}}`)
  await tell(tool('mcp__velmora-thread-1__list_pull_request_changed_files'), progress(40), progress(30))
  // The later report of 30 does not lower the percentage from 40.
  expect(run.progress.value).toEqual({ turns: 0, activity: 'Listing changed files', percent: 40 })
  await tell({ kind: 'done', reason: 'end_turn' })
  expect([run.status.value, reminders]).toEqual(['loading', ['t']])
  await tell({ kind: 'done', reason: 'end_turn' })
  expect([run.status.value, reminders]).toEqual(['error', ['t']])
  expect(run.failure.value?.detail).toBe('The run finished without reporting a grouping.')

  // A new start clears the reminder flag. The list still holds one entry because this time the
  // stored thread matches when the turn ends.
  await run.startWith(start, false)
  await flushPromises()
  stored = { threadId: 't' }
  await tell({ kind: 'done', reason: 'end_turn' })
  expect([run.status.value, reminders]).toEqual(['ready', ['t']])
})

test('a run that ended before its events were followed is recognised, and one cancelled during its start is stopped', async () => {
  const run = open()
  status = 'ready'
  stored = { threadId: 't' }
  await run.startWith(start, false)
  await flushPromises()
  expect(run.status.value).toBe('ready')

  let answer = (_: Awaited<ReturnType<typeof start>>) => {}
  // The start stays pending until `answer` is called, so the cancellation happens before a thread
  // ID is known. The backend call can then come only from `startWith`, once the late answer
  // arrives.
  const started = run.startWith(() => new Promise(resolve => (answer = resolve)), false)
  await run.cancel()
  answer(await start())
  await started
  expect(run.status.value).toBe('ready')
  expect(backend.countCalls('cancel_pull_request_semantic_grouping')).toBe(1)
})
