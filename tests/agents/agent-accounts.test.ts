/*
 * Checks under which account the scripted agent runs. `choose` saves a default account for the
 * project, and the agent answers the prompt `account` with its account and a count, such as `work
 * 1`. The tests compare these answers inside and outside the project, after a changed choice,
 * after a restart and in a worktree.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

const WORK = { id: 'scripted#work', name: 'Work', env: { SCRIPTED_ACCOUNT: 'work' } }

let folder: string
let project: string
let projectId: string
let backend: BackendClient
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-accounts-'))
  project = join(folder, 'project')
  mkdirSync(project)
  backend = await startAgentBackend(join(folder, 'data'))
  ;[{ id: projectId }] = (await backend.invoke('add_project', { path: project })).projects as [Project]
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

/**
 * With null, no project has a default. `agentProfiles` can be emptied while the default still
 * names its account, which is how a deleted account is set up.
 */
async function choose(account: string | null, agentProfiles = [WORK]): Promise<void> {
  const agentAccountDefaults = account ? { [projectId]: { scripted: account } } : {}
  const settings = { agentProfiles, agentAccountDefaults } as unknown as AppSettings
  await backend.invoke('save_settings', { settings })
}
/** The agent's account and the number of prompts in its session. */
async function askIn(thread: ThreadClient): Promise<string> {
  await thread.send('account')
  return textOfTurn(await thread.idle())
}

test('an agent uses the account of the project, and existing threads keep theirs', async () => {
  const early = await ThreadClient.open(backend, { cwd: project })
  // The runtime starts before the account is chosen, yet the first answer is `work 1`. So the
  // choice still counts until the first prompt.
  await backend.invoke('start_ai_session_runtime', { threadId: early.threadId })
  await choose(WORK.id)
  expect(await askIn(early)).toBe('work 1')
  // This folder is the parent of the project, so the project's default doesn't apply.
  const elsewhere = await ThreadClient.open(backend, { cwd: folder })
  expect(await askIn(elsewhere)).toBe('own 1')

  await choose(null)
  expect(await askIn(await ThreadClient.open(backend, { cwd: project }))).toBe('own 1')
  await backend.end('SIGKILL')
  backend = await startAgentBackend(join(folder, 'data'))
  await choose(null)
  const later = await ThreadClient.open(backend, { cwd: project, threadId: early.threadId })
  // The count goes on from 1 to 2 across the restart, which shows that it is the same session,
  // still under its first account.
  expect(await askIn(later)).toBe('work 2')
})

test('an agent falls back to its default account if the chosen one was deleted', async () => {
  await choose(WORK.id)
  const thread = await ThreadClient.open(backend, { cwd: project })
  expect(await askIn(thread)).toBe('work 1')
  await choose(WORK.id, [])
  // Only the account is compared here, as the count may differ in a thread that changes its
  // account.
  expect(await askIn(thread)).toMatch(/^own/)
  expect(await askIn(await ThreadClient.open(backend, { cwd: project }))).toBe('own 1')
})

test('a prompt in a worktree uses the account of its project', async () => {
  const git = (...args: string[]) => execFileSync('git', ['-C', project, ...args])
  git('init', '-q')
  // The worktree needs a commit to check out. The name and address are given here, so the test
  // doesn't depend on the git settings of the machine.
  git('-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '-q', '--allow-empty', '-m', 'first')
  // It lies beside the project, not in it, so the path alone doesn't tell to which project it
  // belongs.
  const worktree = join(folder, 'worktree')
  git('worktree', 'add', '-q', worktree)
  await choose(WORK.id)
  const spec = {
    agentId: 'scripted',
    cwd: worktree,
    threadId: 'x',
    label: 'x',
    purpose: 'ephemeral',
  } as const
  const question = { prompt: 'account', timeoutMs: 20_000, purpose: 'test', responseSchema: null }
  const request = { warmupKey: 'key', threadPrefix: 'x', spec, ...question }
  expect(await backend.invoke('run_warmable_ephemeral_ai_request', request)).toBe('work 1')
})
