/*
 * Runs the commit split service against a real repository and database, while a scripted function
 * plays the agent. Each test sets `draft`, which the fake `work.run` calls with a way to use the
 * offered tools. Git tasks run in the test's own process, because `gitClient.run` is redirected to
 * them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import type { WorkEnd } from '../../ai/work-threads.ts'
import type { AgentTool } from '../../ai/tools/tool-server.ts'
import type { Backend, Service } from '../../service.ts'
import { type Database, openDatabase } from '../../storage/database.ts'
import { migrations } from '../../migrations.ts'
import { putProject } from '../../workspace/app-data.ts'
import { gitClient } from '../git-client.ts'
import { createGitTasks } from '../git-tasks.ts'
import { TestRepository } from '../test-repository.ts'
import { createCommitSplitService } from './commit-split-service.ts'

let repo: TestRepository
let database: Database
let folder: string
let tools: readonly AgentTool[]
let draft: (use: (name: string, args?: object) => Promise<unknown>) => Promise<Partial<WorkEnd>>
let service: Service
/**
 * Calling this again imitates a restart: the plans in the database remain, but the new service
 * knows of no running agent.
 */
const start = () =>
  createCommitSplitService(
    { database, emit() {} } as unknown as Backend,
    {
      // The service offers the same tools twice, for chats and for planning threads, so keeping
      // the last offer is enough.
      offerTools: (_: string, offered: readonly AgentTool[]) => (tools = offered),
      run: ({ threadId }: { threadId: string }) =>
        draft(async (name, args = {}) =>
          tools.find(tool => tool.name === name)!.run(threadId, args as never, new AbortController().signal),
        ),
      stop() {},
      archive() {},
      link() {},
    } as never,
  )

beforeEach(() => {
  repo = new TestRepository()
  repo.write('a.txt', 'one\n')
  repo.commit('First')
  // One edited and one new file give the two chunks that `propose` assigns as 'c1' and 'c2'.
  repo.write('a.txt', 'two\n')
  repo.write('b.txt', 'new\n')
  folder = mkdtempSync(join(tmpdir(), 'orvo-split-'))
  database = openDatabase(folder, migrations, () => {})
  putProject(database.documents, { id: 'p', path: repo.cwd, scriptGroups: [] } as Partial<Project> as Project)
  const tasks = createGitTasks(() => {}) as unknown as Record<string, (args: unknown) => Promise<never>>
  vi.spyOn(gitClient, 'run').mockImplementation((name, args) => tasks[name]!(args))
  service = start()
})
afterEach(async () => {
  vi.restoreAllMocks()
  database.close()
  rmSync(folder, { recursive: true })
  await repo.remove()
})

const propose = (): void => {
  draft = async use => {
    await use('commit', { message: 'Edit', chunkIds: ['c1'] })
    await use('commit', { message: 'Add', chunkIds: ['c2'] })
    // Sets the plan to 'ready'. If it were still 'drafting' after 'done', the service would call
    // `work.say`, which the fake lacks.
    await use('finish_commit_plan')
    return { outcome: 'done' }
  }
}
const read = async () => (await service.handlers.get_git_commit_split_plan!({ cwd: repo.cwd }))!
async function plan(status = 'ready') {
  await service.handlers.start_git_commit_split!({ cwd: repo.cwd, projectId: 'p' })
  // The start handler returns while the agent is still at work. `progress` is present only as long
  // as a running agent drafts the plan.
  await expect.poll(async () => (await read()).progress === undefined).toBe(true)
  const found = await read()
  expect(found.status).toBe(status)
  return found
}

test('a new plan that fails or is interrupted leaves the old one with its edited messages', async () => {
  propose()
  const { commits, snapshotId } = await plan()
  const cwd = repo.cwd
  const { set_git_commit_split_commit_message: setMessage } = service.handlers
  await setMessage!({ cwd, commitId: commits[0]!.id, message: 'By hand' })
  draft = async () => ({ outcome: 'failed', error: 'Out of order.' })
  // The status is 'ready' here too, since a failed run restores the former plan, with its old
  // snapshot id, and adds the failure to it.
  expect(await plan()).toMatchObject({ snapshotId, failure: { message: 'Out of order.' } })

  // Never ends, so the plan is still being drafted when the service is replaced below.
  draft = () => new Promise(() => {})
  await service.handlers.start_git_commit_split!({ cwd, projectId: 'p' })
  expect(await read()).toMatchObject({ status: 'drafting', commits: [] })
  service = start()
  // Reading the plan makes the new service notice a draft without a running agent, and it brings
  // back the former plan.
  const found = await read()
  expect(found.commits.map(({ message }) => message)).toEqual(['By hand', 'Add'])
})

test('only the plan that the person saw is applied, and it cannot be undone meanwhile', async () => {
  propose()
  const { commits, revision = 0, snapshotId } = await plan()
  const cwd = repo.cwd
  const { apply_git_commit_split: apply, undo_git_commit_split: undo } = service.handlers
  const handle = service.handlers.set_git_commit_split_commit_message!
  // The handler throws directly when it refuses. The async wrapper turns that into a rejection,
  // which `rejects` needs.
  const setMessage: typeof handle = async request => handle(request)
  const wanted = { cwd, snapshotId, noVerify: false }
  await setMessage({ cwd, commitId: commits[1]!.id, message: 'Bad' })
  // Editing the message raised the plan's revision by one, so the number read before it is out of
  // date.
  await expect(apply!({ ...wanted, revision })).rejects.toThrow('The plan has changed')

  // The hook fails for messages that contain 'Bad', so 'Edit' is committed and the second commit
  // is refused.
  writeFileSync(join(cwd, '.git/hooks/commit-msg'), '#!/bin/sh\n! grep -q Bad "$1"\n', { mode: 0o755 })
  const applying = apply!({ ...wanted, revision: revision + 1 })
  // `apply` marks the folder as busy before its first `await`, so this call is refused without any
  // waiting in between.
  await expect(undo!({ cwd })).rejects.toThrow('being created')
  expect(await applying).toMatchObject({ status: 'failed', applied: { createdShas: [expect.any(String)] } })
  await expect(setMessage({ cwd, commitId: commits[0]!.id, message: 'Other' })).rejects.toThrow(
    'created already',
  )
  // Only the refused message is corrected. The commit before it stays.
  await setMessage({ cwd, commitId: commits[1]!.id, message: 'Good' })
  // Only the two message edits count towards the revision, not the changes of status in the failed
  // attempt.
  expect(await apply!({ ...wanted, revision: revision + 2 })).toMatchObject({ status: 'applied' })
  // 'Edit' appears once, because the second attempt goes on after the commit that exists.
  expect(repo.git('log', '--format=%s')).toBe('Good\nEdit\nFirst\n')
  expect(await undo!({ cwd })).toMatchObject({ status: 'ready' })
})
