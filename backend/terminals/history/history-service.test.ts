import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openBackend } from '../../service.ts'
import type { ShellCommandRun } from '../blocks/shell-command-run.ts'
import { createInlineCompletion } from '../completion/inline-completion.ts'
import { CommandHistory } from './command-history.ts'
import { createCommandHistoryService } from './history-service.ts'

test('a command typed into the terminal is kept, but not a password typed by mistake at a prompt', () => {
  const folder = mkdtempSync(join(tmpdir(), 'history-'))
  vi.stubEnv('ORVO_DATA', folder)
  const backend = openBackend(() => {})
  onTestFinished(() => {
    backend.close()
    rmSync(folder, { recursive: true })
  })
  const history = createCommandHistoryService(backend)
  const binding = { kind: 'customScript', command: '', cwd: '' } as const
  const run = (
    command: string,
    origin: ShellCommandRun['origin'],
    exitCode: number | null,
    status: ShellCommandRun['status'] = 'done',
  ) =>
    history.note({
      binding,
      command,
      exitCode,
      origin,
      runtimeKey: 'a',
      cwd: '/',
      startedAt: 1,
      endedAt: command.length,
      status,
    })
  run('gti', 'composer', 127)
  run('make', 'typed', 2)
  run('hunter2', 'typed', 127)
  run('c2VjcmV0==', 'typed', 0)
  run('hunter2&', 'typed', 0)
  const list = () =>
    history
      .query({ runtimeKey: 'a', projectId: null, includeGlobal: false, limitPerTier: 9 })
      .runtimeEntries.map(({ command, useCount }) => [command, useCount])
  expect(list()).toEqual([
    ['make', 1],
    ['gti', 1],
  ])
  // A command from the composer is stored as soon as it runs, because Orvo may end before the command does.
  run('secret', 'typed', null, 'running')
  run('npm start', 'composer', null, 'running')
  expect(list()[0]).toEqual(['npm start', 1])
  run('npm start', 'composer', 0)
  expect(list()[0]).toEqual(['npm start', 1])
})

test("an agent that completes a command gets the project's own last commands, and none with a password", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'history-'))
  vi.stubEnv('ORVO_DATA', folder)
  const backend = openBackend(() => {})
  onTestFinished(() => {
    backend.close()
    rmSync(folder, { recursive: true })
  })
  const entry = { cwd: null, uses: 1, exitCode: 0, durationMs: null } as const
  const history = new CommandHistory(() => backend.database)
  const run = (projectId: string, command: string) =>
    history.note({ ...entry, runtimeKey: projectId, projectId, command, lastUsedAtMs: 1 }, 100)
  run('bakery', 'deploy bakery')
  run('shop', 'deploy shop')
  run('shop', 'mysql -phorse shop')
  backend.database.documents.put('settings', 'app', { aiCompletionProvider: 'agent' })
  const ask = vi.fn<(question: { prompt: string }) => Promise<string>>(async () => 'deploy shop --now')
  const { handlers } = createInlineCompletion(backend, {
    work: { ask },
    history: wanted => history.query(wanted),
    folderOf: async () => folder,
  })
  const line = { sessionId: 's', runtimeKey: 'shop', projectId: 'shop', input: 'deploy', cursor: 6 }
  await handlers.notify_terminal_input!({ ...line, acceptingInput: true })
  await expect.poll(() => ask.mock.calls.length).toBe(1)
  const { prompt } = ask.mock.calls[0]![0]
  expect(prompt).toContain('deploy shop')
  expect(prompt).not.toMatch(/bakery|horse/)
})
