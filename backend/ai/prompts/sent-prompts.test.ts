/*
 * Checks against a database in a temporary folder that list_sent_ai_prompts returns what the
 * person wrote and leaves out a turn begun without a history entry. The turns are written through
 * a ThreadRecord and read back by the handler, so both have to share one database. The list is
 * read twice, with a save in between, and has to stay the same.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import type { Backend } from '../../service.ts'
import { openDatabase } from '../../storage/database.ts'
import { migrations } from '../../migrations.ts'
import { turnText } from '../read-view.ts'
import { toQueuedPrompt } from './change-queue.ts'
import { createSentPrompts } from './sent-prompts.ts'
import { ThreadRecord } from '../thread-record.ts'
import { type ThreadDetails, ThreadStore } from '../thread-store.ts'
import { beginTurn } from '../transcript.ts'

test('what Orvo tells an agent in the name of the person is no prompt to recall', () => {
  const database = openDatabase(mkdtempSync(join(tmpdir(), 'orvo-sent-')), migrations, () => {})
  const reader = { patch() {}, whole() {}, summary() {}, isBehind: false }
  // This folder has to equal the root asked for below, because the query picks threads by it.
  const view = createSessionView(createAiSession('scripted', '/shop', 'Thread', 'thread', {}))
  const details = { createdAtMs: 0, updatedAtMs: 0 } as ThreadDetails
  const record = new ThreadRecord({ view, details, rows: [] }, new ThreadStore(() => database), reader)
  record.save()
  // Neither prompt names an author, so isRecalled can tell the two apart only by the history.
  const begin = (prompt: string, recordHistory?: boolean) =>
    beginTurn(
      record,
      toQueuedPrompt({ prompt }, () => []),
      { recordHistory },
    )
  begin('Make all tests pass')
  begin('Go on with the goal.', false)
  record.answer()
  const { list_sent_ai_prompts: list } = createSentPrompts({ database } as Backend).handlers
  const recalled = () => (list!({ root: '/shop' }) as AiTurn[]).map(turnText)
  expect(recalled()).toEqual(['Make all tests pass'])
  // The thread's latest changes are stored in another form while its agent works.
  record.save()
  expect(recalled()).toEqual(['Make all tests pass'])
  record.drop()
  database.close()
})
