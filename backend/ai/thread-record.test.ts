import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiSessionView, AiSubagent } from '@shared/ai/session-records.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { UNANSWERED } from '@shared/ai/held-prompts.ts'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import { describeThread } from './describe-thread.ts'
import { type Database, openDatabase } from '../storage/database.ts'
import { migrations } from '../migrations.ts'
import { joinSteers, releaseHeld, toQueuedPrompt } from './prompts/change-queue.ts'
import { requeueUnanswered } from './prompts/untold-prompts.ts'
import { threadTitle } from './read-view.ts'
import { summarizeThread } from './summarize-thread.ts'
import type { Thread } from './thread.ts'
import { settleInterrupted, ThreadRecord } from './thread-record.ts'
import { ThreadStore } from './thread-store.ts'
import { beginTurn } from './transcript.ts'

let folder: string
let database: Database
let isFull = false
class FillingStore extends ThreadStore {
  override append(patch: Parameters<ThreadStore['append']>[0]): number {
    if (isFull) throw Object.assign(new Error('full'), { code: 'SQLITE_FULL' })
    return super.append(patch)
  }
  override save(...given: Parameters<ThreadStore['save']>): void {
    if (isFull) throw Object.assign(new Error('full'), { code: 'SQLITE_FULL' })
    super.save(...given)
  }
}
const details = {
  createdAtMs: 0,
  updatedAtMs: 0,
  generatedTitle: null,
  firstPrompt: null,
  pinned: false,
  systemPrompt: null,
  lastTurnCompletedAtMs: null,
}
const reader = { patch() {}, whole() {}, summary() {}, isBehind: false }
let store: ThreadStore
let record: ThreadRecord
const say = (text: string) => record.change(view => reduceSessionEvent(view, { kind: 'text-delta', text }))

beforeEach(() => {
  vi.useFakeTimers()
  isFull = reader.isBehind = false
  folder = mkdtempSync(join(tmpdir(), 'orvo-record-'))
  database = openDatabase(folder, migrations, () => {})
  store = new FillingStore(() => database)
  const view = createSessionView(createAiSession('a', '/p', 'Thread', 't'))
  record = new ThreadRecord({ view, details, rows: [] }, store, reader)
  record.save()
  record.change(now => {
    reduceSessionEvent(now, { kind: 'user-prompt', text: 'go', attachments: [] })
    now.status = 'streaming'
  })
})
afterEach(() => {
  vi.useRealTimers()
  record.drop()
  database.close()
  rmSync(folder, { recursive: true, force: true })
})

test('on a full disk an agent goes on, the thread says so, and everything is stored once there is room', () => {
  say('one ')
  record.answer()
  isFull = true
  say('two ')
  record.answer()
  vi.advanceTimersByTime(20)
  expect(record.answer()).toMatchObject({
    error: expect.stringContaining('disk is full'),
    currentStreamingText: 'one two ',
  })
  // The list of what runs names the thread, so that closing Orvo asks first.
  const asked = { agent: { isServing: false }, record, isWorking: false } as unknown as Thread
  expect(describeThread(asked)).toMatchObject({ isUnsaved: true, live: false })
  isFull = false
  say('three')
  vi.advanceTimersByTime(5000)
  expect(record.answer().error).toBeNull()
  expect(describeThread(asked)).toBeNull()
  expect(store.load('t')!.view).toEqual(record.answer())
})

test('a thread that began with a command alone is named after the prompt that follows', () => {
  for (const prompt of ['/plan', '/plan カートに数量を追加して', 'Grazie'])
    beginTurn(
      record,
      toQueuedPrompt({ prompt }, () => []),
      {},
    )
  expect(threadTitle(record.view, record.details)).toBe('/plan カートに数量を追加して')
})

test("changes are stored although the window can't take them yet", () => {
  say('one ')
  record.answer()
  reader.isBehind = true
  say('two')
  vi.advanceTimersByTime(3000)
  expect(store.load('t')!.view.currentStreamingText).toBe('one two')
})

const server = { id: 'server', command: 'serve', taskType: 'shell', state: 'running' } as const
test.each<[string, Partial<AiSessionView>]>([
  ['background task', { backgroundTasks: [{ ...server, canStop: true, showInList: true }] }],
  [
    'sub-agent',
    {
      subagents: [{ sessionId: 's', title: null, canCancel: true, state: { kind: 'running' } } as AiSubagent],
    },
  ],
])("a %s doesn't count as running after a restart", (_, work) => {
  record.change(view => Object.assign(view, { status: 'ready', ...work }))
  record.answer()
  record.save()
  expect(store.listInterrupted()).toEqual(['t'])
  const { view, details } = store.load('t')!
  settleInterrupted(view)
  expect(summarizeThread(view, details)).toMatchObject({
    background: { running: 0 },
    subagents: { running: 0 },
  })
})

test("patches that weren't folded into the rows are read back, and the turn counts as stopped", () => {
  record.change(view => reduceSessionEvent(view, { kind: 'tool-start', toolId: '1', toolName: 'Edit' }))
  say('half a ')
  record.answer()
  // Saves the record while the agent writes, as happens with long answers.
  record.save()
  record.change(view => (view.queuedPrompts = [toQueuedPrompt({ prompt: 'and then' }, () => [])]))
  say('word')
  const told = record.answer()
  const { view } = store.load('t')!
  expect(view).toEqual(told)
  expect(store.listInterrupted()).toEqual(['t'])
  settleInterrupted(view)
  expect(view).toMatchObject({ status: 'ready', currentStreamingText: '' })
  // The summary shows that the interrupted thread needs the person: it asks whether the agent shall continue.
  expect(summarizeThread(view, details)).toMatchObject({
    activity: 'needsAttention',
    pending: [{ kind: 'nextStep' }],
  })
  expect(view.turns[1]).toMatchObject({
    stoppedByClosing: true,
    streaming: false,
    items: [{ call: { outcome: 'cancelled' } }, {}],
  })
  // The queued prompt is held back. It must not be sent automatically after the person's next one.
  expect(view.queuedPrompts).toMatchObject([{ text: 'and then', dispatchError: expect.any(String) }])
})

test("a prompt that the agent hadn't begun to answer when the app ended is queued again, once", () => {
  const prompt = toQueuedPrompt({ prompt: 'go', displayText: 'go!' }, () => [])
  const turnId = record.view.turns.at(-1)!.id
  const unanswered = { ...details, unanswered: { turnId, prompt } }
  const asked = structuredClone(record.view)
  requeueUnanswered(asked, unanswered)
  settleInterrupted(asked)
  expect(asked).toMatchObject({
    status: 'ready',
    turns: [],
    nextStep: null,
    queuedPrompts: [{ text: 'go!', modelText: 'go', dispatchError: UNANSWERED }],
  })
  const pending = [{ kind: 'nextStep', preview: 'Not sent: go!' }]
  expect(summarizeThread(asked, unanswered)).toMatchObject({
    turnCount: 1,
    activity: 'needsAttention',
    pending,
  })
  // A steering prompt of the unanswered turn is queued, too. When both are sent again, they are joined into one.
  const said = toQueuedPrompt({ prompt: 'no, stay', queuePolicy: 'steer' }, () => [])
  const steered = { ...structuredClone(record.view), queuedPrompts: [said] }
  requeueUnanswered(steered, unanswered)
  expect(joinSteers(releaseHeld(steered.queuedPrompts))).toMatchObject([{ text: 'go!\n\nno, stay' }])
  say('half')
  const begun = structuredClone(record.view)
  requeueUnanswered(begun, unanswered)
  settleInterrupted(begun)
  expect(begun).toMatchObject({ turns: [{}, { stoppedByClosing: true }], queuedPrompts: [] })
  expect(begun.nextStep?.actions).toHaveLength(1)
})

test('threads stay listed when their summaries move to a table of their own', () => {
  database.close()
  rmSync(folder, { recursive: true })
  const before = migrations.filter(({ name }) => name !== 'ai-thread-summaries')
  database = openDatabase(folder, before, () => {})
  const row = [JSON.stringify({ ...details, openFilesTurn: 'turn' }), '{"threadId":"t","busy":true}']
  database.sql.prepare("INSERT INTO ai_thread VALUES ('t', '{}', ?, ?)").run(row)
  database.close()
  database = openDatabase(folder, migrations, () => {})
  expect(store.listSummaries()).toEqual([{ threadId: 't', busy: true }])
  expect([store.listInterrupted(), store.listUnsummarized(), store.listUnlisted()]).toEqual([
    ['t'],
    ['t'],
    [],
  ])
})

test('turns in the old table are read, changed and deleted like all others', () => {
  say('one')
  record.answer()
  record.save()
  const { sql } = database
  const rowsIn = (table: string) => sql.prepare(`SELECT count(*) FROM ${table}`).pluck().get()
  sql.exec('INSERT INTO ai_turn_before SELECT thread, n, body FROM ai_turn; DELETE FROM ai_turn')

  const stored = store.load('t')!
  expect(stored.view).toEqual(record.answer())
  const other = new ThreadRecord(stored, store, reader)
  other.change(view => reduceSessionEvent(view, { kind: 'text-delta', text: ' two' }))
  other.answer()
  other.save()
  expect(store.load('t')!.view).toEqual(other.answer())
  expect([rowsIn('ai_turn'), rowsIn('ai_turn_before')]).toEqual([2, 0])
  other.drop()
})
