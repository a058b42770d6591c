import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Task } from '@shared/contract/task-records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'

let folder: string
let projectId: string
let backend: BackendClient
const start = () =>
  new BackendClient(join(folder, 'data'), {
    HOME: folder,
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '20',
  })

async function set(own: object): Promise<void> {
  const settings = { defaultAiProvider: 'scripted', tasks: { generateReviewRecap: false, ...own } }
  await backend.invoke('save_settings', { settings: settings as unknown as AppSettings })
}
const add = (title: string): Promise<Task> =>
  backend.invoke('create_task', {
    projectId,
    draft: { title, body: '', status: 'todo', size: 'm', parentId: null, attachments: [] },
  })
const read = async ({ id }: Task) => (await backend.invoke('get_task', { taskId: id }))!
const stands = async (task: Task) => {
  const { status, workflow } = (await read(task)).task
  return `${status} ${workflow.state}`
}
const ENDS = ['stepFinished', 'stepStopped', 'stepInterrupted', 'workflowError']

/** Uses the task's title as the prompt, which selects what the scripted agent does. */
async function useTitlesAsPrompts(): Promise<void> {
  await set({ maxParallel: { planning: 9, implementation: 9, review: 9 } })
  const { automation } = await backend.invoke('customize_task_workflow', {
    projectId,
    step: 'planning',
    size: 'm',
  })
  const { graph } = automation
  for (const node of graph.nodes) if (node.type === 'runAiPromptAction') node.data.prompt = '{{task.title}}'
  await backend.invoke('update_automation_graph', { automationId: automation.id, graph })
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-faults-'))
  const path = join(folder, 'shop')
  mkdirSync(path)
  writeFileSync(join(folder, '.gitconfig'), '[user]\nname=Jane\nemail=jane@example.com\n')
  writeFileSync(join(path, 'README.md'), 'Shop\n')
  for (const args of ['init -q -b main', 'add .', 'commit -qm first'])
    execFileSync('git', args.split(' '), { cwd: path, env: { ...process.env, HOME: folder } })
  backend = start()
  projectId = (await backend.invoke('add_project', { path })).projects[0]!.id
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

test('an agent that fails, crashes, asks or never ends leaves its task in a matching state', async () => {
  await useTitlesAsPrompts()
  const [failing, falling, asking, hanging, long] = await Promise.all(
    ['fail', 'crash', 'ask', 'hang', 'long'].map(add),
  )
  await expect.poll(() => stands(failing!)).toBe('todo error')
  const news = await backend.event('task:notification', ({ taskId }) => taskId === failing!.id)
  expect(news.isUnstarted).toBe(false)
  expect((await read(failing!)).task.workflow.error).toContain('overloaded')
  await expect.poll(() => stands(falling!)).toBe('todo error')
  await expect.poll(() => stands(asking!)).toBe('todo awaitingInput')
  await expect.poll(() => stands(hanging!)).toBe('todo running')

  for (const task of [asking!, hanging!]) {
    await backend.invoke('stop_task_step', { taskId: task.id })
    expect(await stands(task)).toBe('todo stopped')
    await backend.invoke('retry_task_step', { taskId: task.id })
    await expect.poll(() => stands(task)).toMatch(/running|awaitingInput/)
  }

  await expect.poll(() => stands(long!)).toBe('todo running')
  const { batchId } = await backend.invoke('delete_task', { taskId: long!.id, deleteChildren: false })
  await sleep(500)
  await backend.invoke('restore_task_batch', { batchId })
  await expect.poll(() => stands(long!)).toBe('todo stopped')
})

test('a task waits for the answer without which its agent can’t go on, also after a restart', async () => {
  await set({})
  const task = await add('Ask first')
  await expect.poll(() => stands(task)).toBe('planned idle')
  const place = { beforeTaskId: null, afterTaskId: null }
  await backend.invoke('move_task', { taskId: task.id, status: 'implementing', ...place })
  await expect.poll(() => stands(task)).toBe('implementing awaitingInput')
  await backend.invoke('stop_task_step', { taskId: task.id })
  expect(await stands(task)).toBe('implementing stopped')
  await backend.invoke('retry_task_step', { taskId: task.id })
  await expect.poll(() => stands(task)).toBe('implementing awaitingInput')

  await backend.end('SIGTERM')
  backend = start()
  await expect.poll(() => stands(task)).toBe('implementing stopped')
  const listThreads = async () => (await read(task)).task.workflow.threads.implementation
  const threads = await listThreads()
  const answer = { threadId: threads.at(-1)!, request: { prompt: 'edit NOTES.md Mended' } }
  await backend.invoke('send_ai_session_prompt', answer)
  await expect.poll(() => stands(task)).toBe('humanReview idle')
  expect(await listThreads()).toEqual(threads)
})

test('a plan becomes the task’s, although the agent only asks for its approval', async () => {
  await useTitlesAsPrompts()
  const task = await add('plan')
  await expect.poll(() => stands(task)).toBe('planned idle')
  expect((await read(task)).task.plan?.markdown).toContain('Look around')
})

test('no agent continues with a deleted task, however early it was deleted', async () => {
  await useTitlesAsPrompts()
  const listThreads = () => backend.invoke('list_ai_thread_summaries', null)
  // Some tasks must have had an agent, which takes longer on a busy machine.
  for (let time = 0; time < 10 || (await listThreads()).length < 3; time++) {
    const task = await add('long')
    await sleep(time * (time < 10 ? 20 : 100))
    await backend.invoke('delete_task', { taskId: task.id, deleteChildren: false })
  }
  await sleep(1000)
  await expect.poll(async () => (await listThreads()).filter(({ busy }) => busy)).toEqual([])
})

test('after a kill no task claims that an agent is working, and no step runs twice', async () => {
  await set({ reviewPlans: false, maxParallel: { planning: 4, implementation: 4, review: 4 } })
  const tasks = await Promise.all(['one', 'two', 'three', 'four'].map(add))
  let interrupted = 0
  // Fewer interruptions wouldn't test anything.
  for (let kill = 0; kill < 12 || (interrupted < 4 && kill < 40); kill++) {
    await sleep(Math.random() * 800)
    await backend.end('SIGKILL')
    backend = start()
    await backend.invoke('list_tasks', { projectId })
    await sleep(100)
    for (const task of tasks) {
      const { state, error } = (await read(task)).task.workflow
      expect(error).toBeNull()
      if (state === 'stopped') {
        interrupted++
        await backend.invoke('retry_task_step', { taskId: task.id })
      }
    }
  }
  for (const task of tasks) await expect.poll(() => stands(task)).toBe('humanReview idle')
  // Each step must have ended before the next one started.
  for (const task of tasks) {
    const kinds = (await read(task)).timeline.map(({ event }) => event?.kind ?? '')
    const marks = kinds.map(kind => (kind === 'stepStarted' ? '(' : ENDS.includes(kind) ? ')' : ''))
    expect(marks.join('')).toMatch(/^(\(\))+$/)
  }
})

test('completing a task merges its work and deletes nothing that is only in its worktree', async () => {
  await set({ postCompletionAction: 'migrateToProject', migrateMode: 'merge' })
  const shop = join(folder, 'shop')
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: shop, encoding: 'utf8', env: { ...process.env, HOME: folder } })
  /** Completes a task whose worktree contains a new file and the given ones. */
  async function complete(title: string, place: string | null, more: Record<string, string> = {}) {
    const draft = { title, body: '', size: 'm', parentId: null, attachments: [] }
    const task = await backend.invoke('create_task', { projectId, draft: { ...draft, status: 'backlog' } })
    if (place) await backend.invoke('set_task_env', { taskId: task.id, envId: `wt:${place}` })
    const path = place ?? (await backend.invoke('create_task_env', { taskId: task.id })).worktree.path
    for (const [name, text] of Object.entries({ [title]: 'work', ...more }))
      writeFileSync(join(path, name), text)
    const { workflow, envId } = await backend.invoke('complete_task', { taskId: task.id })
    expect([workflow.completion, existsSync(join(shop, title))]).toEqual([null, true])
    return [existsSync(path), envId !== null, workflow.postCompletion?.message]
  }
  writeFileSync(join(shop, '.git/info/exclude'), '.env\n')
  expect(await complete('plain', null)).toEqual([false, false, undefined])
  expect(git('log', '-1', '--format=%s')).toMatch(/^task#\d+: plain$/m)
  const holds = 'the worktree stays, as it holds .env, which git ignores'
  expect(await complete('keys', null, { '.env': 'KEY=1' })).toEqual([true, true, holds])

  const own = join(toRealPath(folder), 'my-feature')
  git('worktree', 'add', '-q', '-b', 'feature', own)
  expect(await complete('mine', own)).toEqual([true, true, 'the worktree stays, as it is one of your own'])

  const shown = join(toRealPath(folder), 'data', 'git-worktrees', 'shown')
  git('worktree', 'add', '-q', '-b', 'velmora/shown', shown)
  await backend.invoke('add_project', { path: shown })
  const isProject = 'the worktree stays, as “shown” is one of your projects'
  expect(await complete('shown', shown)).toEqual([true, true, isProject])

  // The project's branch was changed meanwhile.
  const draft = { title: 'elsewhere', body: '', size: 'm', parentId: null, attachments: [] }
  const task = await backend.invoke('create_task', { projectId, draft: { ...draft, status: 'backlog' } })
  const { worktree } = await backend.invoke('create_task_env', { taskId: task.id })
  writeFileSync(join(worktree.path, 'elsewhere'), 'work')
  git('switch', '-qc', 'sale')
  const { workflow } = await backend.invoke('complete_task', { taskId: task.id })
  expect(workflow.completion).toMatchObject({
    state: 'failed',
    message: expect.stringContaining('began on main'),
  })
  expect([existsSync(join(shop, 'elsewhere')), existsSync(worktree.path)]).toEqual([false, true])
  git('switch', '-q', 'main')

  // An older commit is checked out there, which lacks the latest work.
  git('-C', worktree.path, 'add', '.')
  git('-C', worktree.path, 'commit', '-qm', 'work')
  git('-C', worktree.path, 'checkout', '-q', 'HEAD~1')
  const again = await backend.invoke('complete_task', { taskId: task.id })
  expect(again.workflow.completion?.message).toContain('holds more work')
  expect([again.status, existsSync(worktree.path)]).toEqual(['backlog', true])

  // A file is saved while a hook of the merge is running.
  const hook = join(shop, '.git/hooks/post-merge')
  writeFileSync(
    hook,
    `#!/bin/sh\nfor tree in "$HOME"/data/git-worktrees/roots/*/*-late-*; do echo x > "$tree/saved"; done\n`,
  )
  chmodSync(hook, 0o755)
  expect(await complete('late', null)).toEqual([
    true,
    true,
    'the worktree stays, as it holds uncommitted changes',
  ])
})

test('a message that a hook refuses is corrected, and the task completed with it', async () => {
  await set({ postCompletionAction: 'migrateToProject', migrateMode: 'merge' })
  const git = (...args: string[]) =>
    execFileSync('git', args, {
      cwd: join(folder, 'shop'),
      encoding: 'utf8',
      env: { ...process.env, HOME: folder },
    })
  const hook = join(folder, 'shop/.git/hooks/commit-msg')
  // Like the usual checks, it lets git's own message for a merge pass.
  const check = `grep -qE '^(docs: |Merge branch )' "$1" || { seq 30; echo; echo "✖ type may not be empty"; exit 1; }`
  writeFileSync(hook, `#!/bin/sh\n${check}\n`, { mode: 0o755 })
  const draft = { title: 'Notes', body: '', size: 'm', parentId: null, attachments: [], status: 'backlog' }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const { worktree } = await backend.invoke('create_task_env', { taskId })
  writeFileSync(join(worktree.path, 'notes'), 'work')
  git('commit', '--quiet', '--allow-empty', '--no-verify', '-m', 'Meanwhile')

  const refused = await backend.invoke('complete_task', { taskId })
  expect(refused.workflow.completion).toMatchObject({
    state: 'failed',
    message: expect.stringContaining('✖ type may not be empty'),
  })
  const { lastRefusal, message } = await backend.invoke('preview_task_completion', { taskId })
  expect([message, lastRefusal?.transcript]).toEqual([
    expect.stringMatching(/^Merge task#\d+: Notes/),
    expect.stringMatching(/^1\n2\n/),
  ])
  await backend.invoke('update_task_overrides', { taskId, patch: { commitMessage: 'docs: add notes' } })
  const { overrides, workflow } = await backend.invoke('retry_task_post_completion', { taskId })
  expect([workflow.completion, overrides?.commitMessage]).toEqual([null, undefined])
  expect(git('log', '--format=%s', 'HEAD^..').trim().split('\n')).toEqual([
    expect.stringMatching(/^Merge branch /),
    'docs: add notes',
  ])
})

test("a remote that never responds doesn't block a task, and its work isn't lost", async () => {
  const own = { autoCreateEnv: false, noEnvOverrides: true, noEnvPostCompletionAction: 'commitToBranch' }
  await set({ reviewPlans: false, noEnvBranchPush: 'push', ...own })
  const shop = join(folder, 'shop')
  const git = (...args: string[]) => execFileSync('git', args, { cwd: shop, encoding: 'utf8' }).trim()
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  const { port } = silent.address() as AddressInfo
  git('remote', 'add', 'origin', `git://127.0.0.1:${port}/shop`)
  const task = await add('Greet people')
  const of = { taskId: task.id }
  await expect.poll(() => stands(task)).toBe('humanReview idle')
  const isPushing = { completion: { state: 'completing', reason: 'pushing' } }

  expect((await backend.invoke('complete_task', of)).workflow).toMatchObject(isPushing)
  await backend.invoke('add_task_comment', { ...of, body: 'Thanks', attachments: [] })
  await expect(backend.invoke('move_task', { ...of, status: 'todo' } as never)).rejects.toThrow('Stop that')
  const stopped = await backend.invoke('stop_task_step', of)
  expect(stopped.workflow.completion).toEqual({ state: 'failed', message: 'it was stopped' })

  // The folder is clean; the commit stays on its branch, even if the backend is killed.
  expect(git('status', '--porcelain')).toBe('')
  expect((await backend.invoke('retry_task_post_completion', of)).workflow).toMatchObject(isPushing)
  await backend.end('SIGKILL')
  backend = start()
  const { workflow } = (await read(task)).task
  expect([workflow.completion?.state, workflow.postCompletion?.outcome]).toEqual(['failed', 'failed'])
  silent.close()
  git('init', '-q', '--bare', join(folder, 'origin'))
  git('remote', 'set-url', 'origin', join(folder, 'origin'))
  await backend.invoke('retry_task_post_completion', of)
  await expect.poll(() => stands(task)).toBe('done idle')
  const { branch } = workflow.postCompletion!
  expect(git('--git-dir', join(folder, 'origin'), 'rev-parse', branch!)).toBe(git('rev-parse', branch!))
})

test("the person's own lines in the project folder aren't published with a task", async () => {
  const own = { autoCreateEnv: false, noEnvOverrides: true, noEnvPostCompletionAction: 'openPullRequest' }
  await set({ reviewPlans: false, ...own })
  const shop = join(folder, 'shop')
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: shop, encoding: 'utf8', env: { ...process.env, HOME: folder } })
  writeFileSync(join(shop, 'NOTES.md'), 'A note of mine\n')
  const task = await add('Greet people')
  await expect.poll(async () => (await read(task)).task.workflow.reason).toBe('envDirty')

  git('add', '.')
  git('commit', '-qm', 'mine')
  // The backend looks at the folder again whenever the task's settings are read.
  await expect
    .poll(() => backend.invoke('get_effective_task_settings', { taskId: task.id }).then(() => stands(task)))
    .toBe('humanReview idle')
  const warnings = async () =>
    (await backend.invoke('preview_task_completion', { taskId: task.id })).warnings.join()
  expect(await warnings()).toBe('')
  appendFileSync(join(shop, 'NOTES.md'), 'Another of mine\n')
  expect(await warnings()).toContain('NOTES.md also holds changes')
  await expect(backend.invoke('commit_task_changes', { taskId: task.id })).rejects.toThrow('yourself')
})

test.each([
  { own: { postCompletionAction: 'migrateToProject', migrateMode: 'merge' }, place: 'main' },
  { own: { postCompletionAction: 'createBranch', branchPush: 'local' }, place: 'task/2-thank-them' },
  // A colleague merges the first pull request at the forge, so only the remote branch has it.
  { own: { postCompletionAction: 'openPullRequest' }, place: 'velmora/2-thank-them', isAtForge: true },
])(
  'a task that waited for another starts with the commits of that one on $place',
  async ({ isAtForge, own, place }) => {
    await set(own)
    const shop = join(folder, 'shop')
    const git = (cwd: string, ...args: string[]) =>
      execFileSync('git', args, { cwd, encoding: 'utf8', env: { ...process.env, HOME: folder } })
    if (isAtForge) {
      git(folder, 'clone', '-q', '--bare', shop, join(folder, 'origin'))
      git(shop, 'remote', 'add', 'origin', join(folder, 'origin'))
      git(shop, 'fetch', '-q')
    }
    const tasks = [await add('Greet people'), await add('Thank them')] as const
    await backend.invoke('set_task_blocked_by', { taskId: tasks[1].id, blockerIds: [tasks[0].id] })
    for (const { id } of tasks) {
      await expect.poll(() => stands({ id } as Task)).toBe('planned idle')
      await backend.invoke('move_task', {
        taskId: id,
        status: 'implementing',
        beforeTaskId: null,
        afterTaskId: null,
      })
      await expect.poll(() => stands({ id } as Task)).toBe('humanReview idle')
      if (isAtForge) {
        const { envId } = (await read({ id } as Task)).task
        const worktree = envId!.slice('wt:'.length)
        git(worktree, 'add', '.')
        git(worktree, 'commit', '-qm', 'work')
        if (id === tasks[0].id) git(join(folder, 'origin'), 'fetch', '-q', worktree, 'HEAD:main')
      }
      const { workflow } = await backend.invoke('complete_task', {
        taskId: id,
        ...(isAtForge && { runPostCompletion: false }),
      })
      expect(workflow.completion).toBeNull()
    }
    expect(git(shop, 'show', `${place}:NOTES.md`)).toMatch(/^Work on #1[^]*^Work on #2/m)
  },
)

test('a task reports that its commits are gone after its project was deleted and cloned again', async () => {
  await set({ postCompletionAction: 'nothing' })
  const task = await add('Greet people')
  await expect.poll(() => stands(task)).toBe('planned idle')
  const place = { beforeTaskId: null, afterTaskId: null }
  await backend.invoke('move_task', { taskId: task.id, status: 'implementing', ...place })
  await expect.poll(() => stands(task)).toBe('humanReview idle')
  const preview = () => backend.invoke('preview_task_completion', { taskId: task.id })
  expect(await preview()).toMatchObject({ commits: 1, refusal: null })
  const shop = join(folder, 'shop')
  execFileSync('git', ['clone', '-q', shop, join(folder, 'again')])
  await rm(shop, { recursive: true })
  await rename(join(folder, 'again'), shop)
  const refusal = expect.stringMatching(/^The repository of the worktree .* is gone/) as string
  expect(await preview()).toMatchObject({ refusal, skipped: false })
})

test('fixes of a task without a worktree are committed to the branch of its first work', async () => {
  const own = { autoCreateEnv: false, noEnvOverrides: true, noEnvPostCompletionAction: 'commitToBranch' }
  await set({ reviewPlans: false, ...own })
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: join(folder, 'shop'), encoding: 'utf8' }).trim()
  const task = await add('Greet people')
  const of = { taskId: task.id }
  await expect.poll(() => stands(task)).toBe('humanReview idle')
  await backend.invoke('complete_task', of)
  const branch = (await read(task)).task.workflow.postCompletion!.branch!

  await backend.invoke('move_task', { ...of, status: 'implementing', beforeTaskId: null, afterTaskId: null })
  await expect.poll(() => stands(task)).toBe('implementing error')
  expect((await read(task)).task.workflow.error).toContain(`on the branch ${branch}. Check that out`)
  // No thread tells the person, so the window has to.
  await backend.event('task:notification', ({ isUnstarted, taskId }) => isUnstarted && taskId === task.id)
  git('switch', '-q', branch)
  await backend.invoke('retry_task_step', of)
  await expect.poll(() => stands(task)).toBe('humanReview idle')
  await backend.invoke('complete_task', of)
  expect(git('branch', '--format=%(refname:short)').split('\n')).toEqual(['main', branch])
  expect(git('rev-list', '--count', `main..${branch}`)).toBe('2')
})

test('a task whose project was stored through a link by an earlier version is completed', async () => {
  await set({ postCompletionAction: 'migrateToProject', migrateMode: 'merge' })
  const draft = { title: 'price list', body: '', size: 'm', parentId: null, attachments: [] } as const
  const task = await backend.invoke('create_task', {
    projectId,
    draft: { ...draft, status: 'backlog', attachments: [] },
  })
  const { path } = (await backend.invoke('create_task_env', { taskId: task.id })).worktree
  writeFileSync(join(path, 'prices'), 'pear 2\n')
  await backend.end('SIGTERM')
  symlinkSync('.', join(folder, 'link'))
  const sql = new Sqlite(join(folder, 'data', 'orvo.db'))
  const [real, link] = [toRealPath(folder), join(folder, 'link')]
  for (const column of ['id', 'body'])
    sql
      .prepare(`UPDATE doc SET ${column} = replace(${column}, ?, ?) WHERE kind IN ('project', 'worktree')`)
      .run(real, link)
  sql.prepare('UPDATE task SET body = replace(body, ?, ?)').run(real, link)
  sql.exec("DELETE FROM doc WHERE kind = 'real-places'")
  sql.close()
  backend = start()
  const { workflow } = await backend.invoke('complete_task', { taskId: task.id })
  expect([workflow.completion, existsSync(join(folder, 'shop', 'prices')), existsSync(path)]).toEqual([
    null,
    true,
    false,
  ])
})
