import { mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { STOPPED } from '@shared/ai/held-prompts.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { expect, test } from 'vitest'
import { openDatabase } from '../storage/database.ts'
import { migrations } from '../migrations.ts'
import { toQueuedPrompt } from './prompts/change-queue.ts'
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

test.each([
  'say In euros',
  // The history of prompts brings back the text of the failed one without its files.
  'say Raise the price',
])('files of a prompt that failed come with the next one, except those out of reach: "%s"', async next => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-thread-'))
  const [cwd, told] = [join(folder, 'project'), join(folder, 'told')]
  mkdirSync(join(cwd, '.git'), { recursive: true })
  for (const place of [folder, cwd]) writeFileSync(join(place, 'stored.csv'), '10')
  symlinkSync(folder, join(cwd, 'docs'))
  const database = openDatabase(join(folder, 'data'), migrations, () => {})
  const store = new ThreadStore(() => database)
  const view = createSessionView(createAiSession('scripted', cwd, 'Thread', 'thread', {}))
  const item = { kind: 'text', segment: { id: 's', text: 'say Raise the price', streaming: false } } as const
  view.turns = [
    { id: 'asked', role: 'user', streaming: false, items: [item] },
    { id: 'failed', role: 'assistant', streaming: false, items: [], failed: true },
  ]
  const attachments = [join(cwd, 'docs', 'stored.csv'), join(cwd, 'stored.csv')].map(path => {
    return {
      kind: 'file',
      name: 'prices.csv',
      mimeType: 'text/csv',
      size: 2,
      path,
      dataBase64: null,
    } as const
  })
  const request = { prompt: 'say Raise the price', attachments }
  const untold = [{ turnId: 'failed', prompt: toQueuedPrompt(request, files => [...files]) }]
  const program = resolve('tests/support/scripted-agent.mjs')
  const env = { ORVO_SCRIPTED_RECORD: told, ORVO_SCRIPTED_STEP_MS: '0' }
  const host = {
    accountIn: () => 'scripted',
    database: () => database,
    emitEvent() {},
    findSpentBudget: () => null,
    hasMonitors: () => false,
    launch: () => ({ id: 'scripted', name: 'Scripted', program, args: [], env, startMs: 60_000 }),
    maxTurns: () => null,
    mcpServers: async () => [],
    noteTurn: async () => {},
    prepareFolder: async () => ({ cwd, projectRootPath: cwd, target: 'local' }),
    storeFiles: () => [],
  }
  const details = { createdAtMs: 0, updatedAtMs: 0, systemPrompt: null, untold } as unknown as ThreadDetails
  const reader = { patch() {}, whole() {}, summary() {}, isBehind: false }
  const record = new ThreadRecord({ view, details, rows: [] }, store, reader)
  const thread = new Thread(record, host as unknown as ThreadHost)
  thread.send({ prompt: next })
  await thread.work.whenIdle()
  expect(record.view.error).toBeNull()
  const texts = readFileSync(told, 'utf8')
  expect(texts).toMatch(new RegExp(`Raise the price.*${next}`))
  expect(texts.match(/\w+\/stored\.csv/g)).toEqual(['project/stored.csv'])
  await thread.close()
  record.drop()
  database.close()
})
