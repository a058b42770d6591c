import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { STOPPED } from '@shared/ai/held-prompts.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { expect, test } from 'vitest'
import { openDatabase } from '../storage/database.ts'
import { migrations } from '../storage/migrations.ts'
import { toQueuedPrompt } from './prompt-queue.ts'
import { summarizeThread } from './summarize-thread.ts'
import { Thread, type ThreadHost } from './thread.ts'
import { ThreadRecord } from './thread-record.ts'
import { type ThreadDetails, ThreadStore } from './thread-store.ts'

test('a thread that was stopped between two turns rests also after a crash', () => {
  const database = openDatabase(mkdtempSync(join(tmpdir(), 'orvo-thread-')), migrations, () => {})
  const store = new ThreadStore(() => database)
  const view = createSessionView(createAiSession('scripted', tmpdir(), 'Thread', 'thread', {}))
  view.queuedPrompts = [toQueuedPrompt({ prompt: 'Written before' }, () => [])]
  const details = { createdAtMs: 0, updatedAtMs: 0 } as ThreadDetails
  store.save({ view, details, rows: [] }, summarizeThread(view, details))
  const host = {
    accountIn: () => 'scripted',
    findRights: () => view,
    findSpentBudget: () => null,
    stopCalled() {},
    storeFiles: () => [],
  }
  const open = () => {
    const reader = { patch() {}, whole() {}, summary() {}, isBehind: false }
    return new Thread(new ThreadRecord(store.load('thread')!, store, reader), host as unknown as ThreadHost)
  }
  const before = open()
  before.stop(true)
  before.record.drop()
  const thread = open()
  thread.send(
    { prompt: 'By another agent' },
    { author: { kind: 'thread', threadId: 'other', agentId: 'scripted' } },
  )
  expect([thread.work.state, thread.record.view.queuedPrompts]).toMatchObject([
    'stopped',
    [{ dispatchError: STOPPED }, { dispatchError: STOPPED }],
  ])
  thread.record.drop()
  database.close()
})
