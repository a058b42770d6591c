/*
 * Tests the task service through its command handlers, with a real backend in a temporary folder
 * and agents that never finish. A new folder, backend and service are made before each test and
 * removed after it. Emitted events and settled task ids are collected in shared arrays, which
 * start empties. Some tests restart the service or write to the database directly to check what is
 * stored and what is only in memory.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Task, TaskStatus } from '@shared/contract/task-records.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import { moveStoredFolders } from '../real-places.ts'
import { openBackend, type RunningBackend } from '../service.ts'
import { createTasksService } from './tasks-service.ts'

let settled: string[] = []
/** Agents that never finish. */
const idleAgents: AgentWork = {
  // This promise never settles, so no agent's result can change a task in the middle of a test.
  run: () => new Promise(() => {}),
  whenAnswered: async (_, end) => end,
  whenAsked: () => Promise.resolve(),
  stop() {},
  archive() {},
  link() {},
  // The only method here that records its calls, for the test about threads that count as read.
  settleTask: taskId => void settled.push(taskId),
  withdraw() {},
  notify: () => Promise.resolve(true),
  findWorkerIn: () => null,
  promptedBy: () => [],
  chainOf: () => undefined,
  isLed: () => false,
  isShown: () => false,
  folderOf: () => null,
  changedFiles: () => [],
  findSharedFiles: () => Promise.resolve([]),
  ask: () => Promise.resolve(''),
  offerTools() {},
  onWaiting: () => () => {},
  onTakenUp() {},
  say: () => new Promise(() => {}),
  end: () => new Promise(() => {}),
}

let folder: string
let backend: RunningBackend
let events: [string, unknown][]
let service: ReturnType<typeof createTasksService>
const projectId = 'p'

function start(): void {
  events = []
  settled = []
  backend = openBackend((event, payload) => void events.push([event, payload]))
  service = createTasksService(backend, idleAgents)
  // As the first request, this also starts the service, so its start-up work is behind it when a
  // test begins.
  run('set_task_project_interest', { projectIds: [projectId] })
}
/**
 * The service is closed first, because it works on the backend's database.
 */
function stop(): void {
  void service.close!()
  backend.close()
}
/**
 * Calls a handler directly, without a client. A handler that is async still returns a promise
 * here, but a move that has no agent to stop is stored before the call returns. That's why many
 * tests don't wait for it.
 */
function run<N extends CommandName>(name: N, payload: CommandPayload<N>): CommandResult<N> {
  return service.handlers[name]!(payload) as CommandResult<N>
}
/**
 * The fields in more come last, so they replace the defaults.
 */
const add = (title: string, more = {}) =>
  run('create_task', {
    projectId,
    draft: { title, body: '', status: null, size: null, parentId: null, attachments: [], ...more },
  })
const get = (task: Task) => run('get_task', { taskId: task.id })?.task
/**
 * Sorts by rank, so the result doesn't depend on the order in which the service lists tasks.
 */
const titles = () =>
  run('list_tasks', { projectId })
    .toSorted((a, b) => a.rank - b.rank)
    .map(({ title }) => title)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-tasks-'))
  // Has to be set before start, because openBackend isn't given a folder.
  process.env.ORVO_DATA = folder
  start()
})
afterEach(() => {
  stop()
  delete process.env.ORVO_DATA
  rmSync(folder, { recursive: true, force: true })
})

it("keeps a column's order when tasks are put between the same neighbours again and again", () => {
  const [top, bottom, a, b] = ['top', 'bottom', 'a', 'b'].map(title => add(title)) as [Task, Task, Task, Task]
  // Makes 200 moves. In each turn, a goes between top and bottom, and then b goes between top and
  // a, so every turn has to end with b above a.
  for (let turn = 0; turn < 100; turn++)
    for (const task of [a, b])
      run('move_task', {
        taskId: task.id,
        status: 'backlog',
        afterTaskId: top.id,
        beforeTaskId: task === a ? bottom.id : a.id,
      })
  expect(titles()).toEqual(['top', 'b', 'a', 'bottom'])
  // The restart shows that the order was stored and wasn't only right in memory.
  stop()
  start()
  expect(titles()).toEqual(['top', 'b', 'a', 'bottom'])
})

it("marks a task's threads as read once a person has completed it", () => {
  const [open, done] = [add('open'), add('done')]
  const atEnd = { beforeTaskId: null, afterTaskId: null }
  // This move is made by a person, too, but it doesn't complete the task, so its id must not be in
  // settled.
  run('move_task', { taskId: open.id, status: 'humanReview', ...atEnd })
  run('move_task', { taskId: done.id, status: 'done', ...atEnd })
  expect(settled).toEqual([done.id])
})

it('completes a task whose pull request was merged after the repository was renamed', async () => {
  const [renamed, other] = [add('renamed'), add('other')]
  const atEnd = { beforeTaskId: null, afterTaskId: null }
  for (const [{ id: taskId }, repoFullName] of [
    [renamed, 'acme/shop'] as const,
    [other, 'zoo/shop'] as const,
  ]) {
    // Both tasks link number 5, so only the repository can tell them apart.
    run('link_task_pull_request', { taskId, repoFullName, number: 5 })
    run('move_task', { taskId, status: 'humanReview', ...atEnd })
  }
  const pull = { forge: 'github', instance: 'github.com', repoFullName: 'acme-inc/shop', number: 5 }
  // The pull request arrives under the new name. The callback confirms that acme/shop is another
  // name for the same repository and denies it for zoo/shop.
  service.pulls.merged(pull, name => Promise.resolve(name === 'acme/shop'))
  // The listener returns nothing to wait for, so the status is polled.
  await expect.poll(() => get(renamed)?.status).toBe('done')
  // From now on, the pull request can be opened from the task again.
  expect(get(renamed)?.pullRequests).toEqual([{ repoFullName: 'acme-inc/shop', number: 5 }])
  expect(get(other)).toMatchObject({ status: 'humanReview', pullRequests: [{ repoFullName: 'zoo/shop' }] })
})

it('updates the parent and the blocked tasks in the same change', () => {
  const parent = add('parent')
  const part = add('part', { parentId: parent.id })
  const later = add('later')
  run('set_task_blocked_by', { taskId: later.id, blockerIds: [part.id] })
  expect(get(later)?.facts).toMatchObject({ blocked: true, openBlockerIds: [part.id] })
  // Drops the events of the preparation, so that the first one found below comes from the move.
  events = []
  run('move_task', { taskId: part.id, status: 'done', beforeTaskId: null, afterTaskId: null })
  // Takes only the first event. If the parent or the blocked task were updated in a later one,
  // their titles would be missing here.
  const changed = events.find(([name]) => name === 'tasks:changed')![1] as { upserted: Task[] }
  expect(changed.upserted.map(({ title }) => title).toSorted()).toEqual(['later', 'parent', 'part'])
  expect(get(later)?.facts.blocked).toBe(false)
  expect(get(parent)?.facts).toMatchObject({ childTotal: 1, childDone: 1 })
})

it('refuses tasks that would block each other, or contain themselves', () => {
  const [a, b, c] = ['a', 'b', 'c'].map(title => add(title)) as [Task, Task, Task]
  run('set_task_blocked_by', { taskId: b.id, blockerIds: [a.id] })
  run('set_task_blocked_by', { taskId: c.id, blockerIds: [b.id] })
  // b waits for a, and c waits for b. If a waited for c, the circle would be closed and none could
  // start.
  expect(() => run('set_task_blocked_by', { taskId: a.id, blockerIds: [c.id] })).toThrow('wait for ever')
  run('set_task_parent', { taskId: b.id, parentId: a.id })
  expect(() => run('set_task_parent', { taskId: a.id, parentId: b.id })).toThrow('part of this task')
  // A refused change must leave nothing behind, neither the blocker nor the parent.
  expect(get(a)).toMatchObject({ blockedBy: [], parentId: null })
})

it.each([true, false])('restores deleted tasks, with sub-tasks deleted: %s', deleteChildren => {
  const parent = add('parent')
  const part = add('part', { parentId: parent.id })
  run('add_task_comment', { taskId: part.id, body: 'kept', attachments: [] })
  const { batchId } = run('delete_task', { taskId: parent.id, deleteChildren }) as { batchId: string }
  // If sub-tasks are deleted as well, get finds no task and the result is undefined. Otherwise the
  // part stays and only loses its parent.
  expect(get(part)?.parentId).toBe(deleteChildren ? undefined : null)
  run('restore_task_batch', { batchId })
  expect(get(part)?.parentId).toBe(parent.id)
  expect(get(parent)?.facts.childTotal).toBe(1)
  expect(run('get_task', { taskId: part.id })?.timeline.at(-1)?.body).toBe('kept')
  // The parent and the part have the numbers 1 and 2, so deleting and restoring them must not have
  // used up further numbers.
  expect(add('next').number).toBe(3)
  // A batch can be restored only once.
  expect(() => run('restore_task_batch', { batchId })).toThrow('Too late')
})

it('says where each setting comes from', () => {
  const task = add('task', { size: 's' })
  // Sets values at two levels, global and project. The implementation and the review get 'ai'
  // here, which is also the default, and the expectations below name 'default' as their source.
  // Planning differs from the default, so its source is 'global'.
  backend.database.documents.put('settings', 'app', {
    tasks: {
      stepModes: { planning: 'human', implementation: 'ai', review: 'ai' },
      projectOverrides: {
        [projectId]: { branchPush: 'push', sizes: { s: { stepModes: { review: 'human' } } } },
      },
    },
  })
  run('update_task_overrides', { taskId: task.id, patch: { stepModes: { implementation: 'human' } } })
  const { effective, inherited, sizes } = run('get_effective_task_settings', {
    taskId: task.id,
  }) as never as {
    [part: string]: Record<string, never>
  }
  expect(effective).toMatchObject({
    stepModes: {
      planning: { value: 'human', source: 'global' },
      implementation: { value: 'human', source: 'task' },
      review: { value: 'ai', source: 'default' },
    },
    branchPush: { value: 'push', source: 'project' },
  })
  // The inherited value leaves out the task's own override, so a page can show what would apply
  // without it.
  expect(inherited).toMatchObject({ stepModes: { implementation: { value: 'ai', source: 'default' } } })
  expect(sizes).toMatchObject({
    s: { effective: { stepModes: { review: { value: 'human', source: 'project' } } } },
  })
  // Null takes the override away. The group stepModes is empty then and has to go as well, which
  // leaves an empty object.
  run('update_task_overrides', { taskId: task.id, patch: { stepModes: { implementation: null } } })
  expect(get(task)?.overrides).toEqual({})
})

it('refuses to overwrite a text that has changed since it was read', () => {
  const task = add('a', { body: 'old' })
  const comment = run('add_task_comment', { taskId: task.id, body: 'old', attachments: [] })
  // The body, the plan and a comment follow the same rule, so all three are written with the same
  // texts.
  const writes = (text: string, over: string) => [
    () => run('update_task', { taskId: task.id, patch: { body: text }, over: { body: over } }),
    () => run('update_task_plan', { taskId: task.id, markdown: text, over }),
    () => run('edit_task_comment', { entryId: comment.id, body: text, over }),
  ]
  run('update_task_plan', { taskId: task.id, markdown: 'old' })
  for (const write of writes('theirs', 'old')) write()
  // The stored text is 'theirs' by now, so a writer who has only seen 'old' is refused.
  for (const write of writes('mine', 'old')) expect(write).toThrow('Somebody else changed it meanwhile')
  // This writer has only seen 'old', too, but wants the text that is already stored. Nothing would
  // be lost, so it passes.
  for (const write of writes('theirs', 'old')) write()
  expect(get(task)).toMatchObject({ body: 'theirs', plan: { markdown: 'theirs' } })
})

it('shows work as merged until the task is worked on again', () => {
  const task = add('a')
  run('set_task_env', { taskId: task.id, envId: 'wt:/tree' })
  service.noteMerged('/tree')
  const isMergedIn = (status: string) => {
    run('move_task', { taskId: task.id, status, beforeTaskId: null, afterTaskId: null })
    return get(task)!.isMerged
  }
  // The moves run in this order. The first one keeps the mark, the move to implementing clears it,
  // and going back to humanReview doesn't restore it.
  expect(['humanReview', 'implementing', 'humanReview'].map(isMergedIn)).toEqual([true, false, false])
})

it('completes a task that was never begun without asking git', async () => {
  const { id: taskId } = add('Buy milk')
  // An action is set for tasks without an environment, so the preview is skipped because of the
  // task and not because there is nothing to do.
  const tasks = { noEnvOverrides: true, noEnvPostCompletionAction: 'openPullRequest' }
  backend.database.documents.put('settings', 'app', { tasks })
  // Nothing has to be merged, because the project's folder isn't a repository.
  await expect(run('preview_task_completion', { taskId })).resolves.toMatchObject({ skipped: true })
})

it('says that a deleted worktree prevents the merge, before the task is completed', async () => {
  const { id: taskId } = add('a')
  backend.database.documents.put('settings', 'app', { tasks: { postCompletionAction: 'migrateToProject' } })
  // This folder was never created, which looks the same to the service as a deleted worktree.
  run('set_task_env', { taskId, envId: `wt:${folder}/gone` })
  const refusal = `The worktree ${folder}/gone is gone.`
  // The preview resolves with the refusal instead of failing, so a page can show the reason in
  // advance.
  await expect(run('preview_task_completion', { taskId })).resolves.toMatchObject({ refusal })
})

it('leaves a task where it is when an outdated move arrives', async () => {
  const task = add('a')
  const [{ id: first }, { id: desk }, { id: phone }] = run('list_task_statuses', null) as [
    TaskStatus,
    TaskStatus,
    TaskStatus,
  ]
  const place = { taskId: task.id, beforeTaskId: null, afterTaskId: null, from: first }
  run('move_task', { ...place, status: desk })
  // Both requests still name the first status, although the task has moved on. The handler of
  // complete_task throws at once instead of returning a promise, and the async function turns that
  // into a rejection.
  const late = [
    () => Promise.resolve(run('move_task', { ...place, status: phone })),
    async () => run('complete_task', { taskId: task.id, from: first }),
  ]
  for (const wish of late) await expect(wish()).rejects.toThrow('stays there')
  // The status it names is just as outdated, but the task is already where this move would take
  // it, so it passes.
  run('move_task', { ...place, status: desk })
  expect(get(task)?.status).toBe(desk)
})

it('tasks keep their worktree when its folder was moved', () => {
  const envId = (name: string) => `wt:${join(folder, name, 'tree')}`
  const { id } = add('One')
  // Written past the service, so its records don't know of this folder yet.
  backend.database.sql
    .prepare("UPDATE task SET body = json_set(body, '$.envId', ?) WHERE id = ?")
    .run(envId('before'), id)
  // Makes the records take up the folder from before the move, so that the second call has a
  // difference to find.
  service.followMoves()
  const moves = { [join(folder, 'before')]: join(folder, 'after') }
  moveStoredFolders(backend.database, backend.folder, moves)
  service.followMoves()
  // Takes the last event, because the first call of followMoves may have sent one with the old
  // folder.
  const [, told] = events.findLast(([name]) => name === 'tasks:changed')!
  expect(told).toMatchObject({ upserted: [{ id, envId: envId('after') }] })
})
