/*
 * Runs a whole store against a fake backend to test how tasks are loaded, moved, completed, undone
 * and drafted. Before a test, a new backend gets one project and default answers, and a page is
 * opened on it. Tests replace entries of `backend.answers`, send events with `emit`, and check the
 * cached tasks, the toasts or the recorded calls. `hold` keeps an answer back until the function
 * it returned is called, which lets a test act in the middle of a request. The toasts are shared
 * by the whole module, so tests that compare them empty them first.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { Task, TaskSummaryChange, TaskSummarySnapshot } from '@shared/contract/task-records.ts'
import type { FlatTaskSettings } from '@shared/tasks/effective-settings.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { TaskBinding } from '@shared/workspace/pane-binding-types.ts'
import type { DraftPath, StoredPaneDraft } from '@/model/workspace/pane-drafts.ts'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'
import { findLeftTaskDraft } from './left-task-draft.ts'

const toasts = shallowRef<{ id: string }[]>([])
// Vitest moves this call above the imports, so the factory can run before `toasts` is initialized.
// That works because `toasts` is only read once `useToastQueue` is called.
vi.mock('@/platform/toast-queue.ts', () => ({
  useToastQueue: () => ({
    toasts,
    // The array is replaced, not pushed to, because a `shallowRef` only notices a new value.
    add: (toast: { id: string }) => (toasts.value = [...toasts.value, toast]),
    remove: (id: string) => (toasts.value = toasts.value.filter(toast => toast.id !== id)),
  }),
}))

/**
 * Builds a task with just the fields that the tests need, hence the cast. Fields in `more` win
 * over the defaults, which put the task idle in the backlog.
 */
const task = (id: string, more: Partial<Task> = {}) =>
  ({
    id,
    number: 1,
    projectId: 'id:/shop',
    title: id,
    status: 'backlog',
    rank: 1,
    envId: null,
    blockedBy: [],
    workflow: { step: 'planning', state: 'idle' },
    ...more,
  }) as Task
/**
 * Builds a change that contains only task `a`. By default its title names the revision, such as
 * "at 5", so a test can read from the title which change was applied last.
 */
const summary = (revision: number, title = `at ${revision}`, epoch = 1): TaskSummaryChange => ({
  projectId: 'id:/shop',
  epoch,
  revision,
  upserted: [
    {
      id: 'a',
      number: 1,
      title,
      status: 'backlog',
      updatedAt: revision,
      workflow: { state: 'idle', pendingProposalId: null, completion: null },
    },
  ],
  removedIds: [],
})

let backend: FakeBackend
let store: Velmora
/**
 * Looks the task up again on each call, so that a check sees the present state and not an object
 * from before.
 */
const cached = (id: string) => store.state.tasks.byProject['id:/shop']?.byId[id]
beforeEach(async () => {
  backend = new FakeBackend()
  backend.addProject('/shop')
  backend.answers.list_task_statuses = () => [
    { id: 'backlog', label: 'Backlog', role: 'backlog' },
    { id: 'done', label: 'Done', role: 'done' },
  ]
  backend.answers.list_tasks = () => [task('a')]
  // The list starts at revision 4, so changes 5, 6 and 7 follow on it without a gap.
  backend.answers.list_task_summaries = (): TaskSummarySnapshot => ({ epoch: 1, revision: 4, tasks: [] })
  backend.answers.set_task_project_interest = () => null
  store = await backend.openPage()
  await store.init()
})

// The list of tasks is stored while the statuses are still held back, so the event arrives in the
// middle of loading. Its newer title for `a` must survive the end of the loading.
test('a change during a request is neither lost nor replaced by the older list', async () => {
  const release = backend.hold('list_task_statuses')
  const loading = store.ensureProjectTasks('id:/shop')
  await expect.poll(() => cached('a')).toBeTruthy()
  // Task `b` is only in the event and not in the requested list. It would be lost if that list
  // replaced the cache afterwards.
  backend.emit('tasks:changed', { upserted: [task('a', { title: 'newer' }), task('b')], removedIds: [] })
  release()
  await loading
  expect([cached('a')?.title, cached('b')?.title]).toEqual(['newer', 'b'])
})

// Two calls at once and a third one after them make a single request. Only when the project's
// lease has been given up does the next call load the tasks again.
test('tasks without a live subscription are loaded again, once for concurrent calls', async () => {
  await Promise.all([store.ensureProjectTasks('id:/shop'), store.ensureProjectTasks('id:/shop')])
  await store.ensureProjectTasks('id:/shop')
  expect(backend.countCalls('list_tasks')).toBe(1)
  const { getTaskLeaseRegistry } = await import('./task-leases.ts')
  // The lease is acquired and, by calling the returned function, released at once. The cached
  // tasks no longer count as current after that.
  getTaskLeaseRegistry(store.state).acquire('project', 'id:/shop', true)()
  // The task gets a worktree, but the page receives no event about it.
  backend.answers.list_tasks = () => [task('a', { envId: 'wt:/w' })]
  backend.answers.list_git_worktrees = () => [{ path: '/w', folder: '/w', branch: 'w' }]
  // The known worktrees don't include the one that the task now names, which is what makes the
  // store request them.
  store.state.git.linkedWorktrees['id:/shop'] = []
  await store.ensureProjectTasks('id:/shop')
  expect(backend.countCalls('list_tasks')).toBe(2)
  // The worktrees may arrive after the tasks have been loaded, hence the poll.
  await expect.poll(() => store.state.git.linkedWorktrees['id:/shop']).toMatchObject([{ path: '/w' }])
})

// A wish to complete the task is noted when a merge is started, and taken when a merge is
// reported. It can be taken once, has to match the commit and the branch, and ends when the task
// changes its column.
test('a task is completed by the merge that was started for it, unless it was moved since', async () => {
  const { completeOnceMerged, takeWantedCompletion } = await import('./wanted-completions.ts')
  await store.ensureProjectTasks('id:/shop')
  const want = () => completeOnceMerged(store.state, 'a', 'main')
  const take = (sha = '1', parents: string[] = [], into = 'main') =>
    takeWantedCompletion('a', into, { sha, parents })
  want()
  backend.emit('tasks:changed', { upserted: [task('a', { title: 'newer' })], removedIds: [] })
  // A new title leaves the wish in place. The first call takes it, so the second one finds
  // nothing.
  expect([take(), take()]).toEqual([true, false])
  // The merge started for the task made commit 1. That commit counts, and so does commit 2, which
  // has 1 as a parent. Commit 3 only has 2 as a parent, and the last row has the right commit on
  // the wrong branch.
  const merges: [Parameters<typeof take>, boolean][] = [
    [['1'], true],
    [['2', ['1', '0']], true],
    [['3', ['2']], false],
    [['1', [], 'next'], false],
  ]
  for (const [merge, isIt] of merges) {
    // `want` returns a function that is told which commit the merge made. Without that call, as in
    // the checks before, the branch is enough.
    want()({ sha: '1', parents: [] })
    expect(take(...merge)).toBe(isIt)
  }
  want()
  // The task ends in the column where it began, but leaving it in between has already ended the
  // wish.
  for (const status of ['todo', 'backlog'])
    backend.emit('tasks:changed', { upserted: [task('a', { status })], removedIds: [] })
  expect(take()).toBe(false)
})

// A move is shown before the backend has replied. If it is refused, only the column may go back: a
// title that arrived in the meantime has to stay, which the second pass checks.
test('a refused move is reverted without losing a newer change', async () => {
  await store.ensureProjectTasks('id:/shop')
  for (const newer of [false, true]) {
    backend.answers.move_task = async () => {
      // The rest of the answer runs only after the test has seen the task in its new column, so
      // the event and the refusal both meet a move that is already shown.
      await Promise.resolve()
      if (newer) backend.emit('tasks:changed', { upserted: [task('a', { title: 'newer' })], removedIds: [] })
      throw new Error('no')
    }
    const moving = store.moveTask('a', 'done')
    expect(cached('a')?.status).toBe('done')
    await expect(moving).rejects.toThrow('no')
    expect(cached('a')).toMatchObject({ status: 'backlog', title: newer ? 'newer' : 'a' })
  }
})

// Two moves are under way at the same time, and their replies are given one by one. The column
// shown is that of the last move, while other fields are taken from the first reply.
test('a task stays in its last column when the reply to an earlier move arrives', async () => {
  await store.ensureProjectTasks('id:/shop')
  const answers: Record<string, [answer: (task: Task) => void, refuse: (error: Error) => void]> = {}
  backend.answers.move_task = ({ status }: { status: string }) =>
    new Promise<Task>((...settle) => (answers[status] = settle))
  const moving = ['todo', 'done'].map(status => store.moveTask('a', status))
  // Both requests reach the backend before either has a reply, so the second move doesn't wait for
  // the first.
  await expect.poll(() => Object.keys(answers)).toEqual(['todo', 'done'])
  answers.todo![0](task('a', { status: 'todo', title: 'new' }))
  await moving[0]
  expect(cached('a')).toMatchObject({ status: 'done', title: 'new' })
  answers.done![1](new Error('no'))
  await expect(moving[1]).rejects.toThrow('no')
  expect(cached('a')?.status).toBe('todo')
})

// The backend refuses to move a task with a running step unless `cancelRunningStep` is set. The
// store turns that refusal into a question, and sends the move again with the flag only after a
// yes.
test('a running agent is only stopped after confirmation', async () => {
  await store.ensureProjectTasks('id:/shop')
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const asked: string[] = []
  const answers = [false, true]
  setConfirmationPresenter(({ title }) => {
    asked.push(title)
    return Promise.resolve(answers.shift()!)
  })
  backend.answers.move_task = ({ cancelRunningStep }: { cancelRunningStep?: boolean }) => {
    if (!cancelRunningStep) throw new Error('stepRunning:planning')
    return task('a', { status: 'done' })
  }
  // The first answer is no: the result is null, and the task is shown in its old column again.
  expect(await store.moveTaskWithConfirmation('a', 'done')).toBeNull()
  expect(cached('a')?.status).toBe('backlog')
  expect(await store.moveTaskWithConfirmation('a', 'done')).toMatchObject({ status: 'done' })
  expect(asked).toEqual(Array(2).fill('Stop the running planning agent?'))
  // The question closes if the agent ends before the answer. The task is then moved, unless another agent has started or the task
  // would be completed, because nobody was asked about the agent's work.
  setConfirmationPresenter((_, current) => Promise.resolve(current?.() !== null))
  // The columns are the target status, whether another agent is at work by the second try, and
  // whether the move succeeds. Only the first row does: the second would complete the task, and
  // the third meets another agent.
  for (const [status, isNextAtWork, isMoved] of [
    ['backlog', false, true],
    ['done', false, false],
    ['backlog', true, false],
  ] as const) {
    toasts.value = []
    let tries = 0
    backend.answers.move_task = ({ cancelRunningStep }: { cancelRunningStep?: boolean }) => {
      // The first try fails in every row. With the flag it would also fail, so a successful move
      // here can't have stopped an agent.
      if (cancelRunningStep || !tries++ || isNextAtWork) throw new Error('stepRunning:review')
      return task('a', { status })
    }
    const moved = await store.moveTaskWithConfirmation('a', status)
    // A move that isn't made has to be explained by exactly one toast, and a successful one shows
    // none.
    expect([moved?.status, toasts.value.length]).toEqual(isMoved ? [status, 0] : [undefined, 1])
  }
})

// The step is switched from people to agents for the whole project while tasks are already in it.
// Refusing changes nothing, the secondary answer changes only the setting, and a yes also hands
// over the tasks at hand.
test('agents begin on tasks that people work on only if the user wants that', async () => {
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const { setProjectStepMode } = await import('./project-step-mode.ts')
  backend.answers.list_task_statuses = () =>
    ['backlog', 'implementing'].map(id => ({ id, label: id, role: id }))
  const byPeople = { status: 'implementing', facts: {}, workflow: { state: 'idle' } } as Task
  // Only `a` may be handed over: `own` has its own setting for the step, and `later` hasn't
  // reached the step yet.
  backend.answers.list_tasks = () => [
    task('a', byPeople),
    task('own', { ...byPeople, overrides: { stepModes: { implementation: 'human' } } }),
    task('later', { ...byPeople, status: 'backlog' }),
  ]
  await store.ensureProjectTasks('id:/shop')
  const stepModes = { implementation: { value: 'human' } }
  const project = {
    stepModes,
    implementationPermissionMode: { value: 'ask' },
    defaultSize: { value: 'm' },
    sizes: { m: { effective: { shape: 'threadPerStep', stepModes } } },
  } as unknown as FlatTaskSettings
  for (const [answer, isBegun, isSet] of [
    [false, false, false],
    ['secondary', false, true],
    [true, true, true],
  ] as const) {
    setConfirmationPresenter(() => Promise.resolve(answer))
    const begun: unknown[] = []
    // Records the overrides that are sent, since handing a task over means setting the step's mode
    // on that task.
    backend.answers.update_task_overrides = change => {
      begun.push(change)
      return task('a', byPeople)
    }
    const args = [store.state, store, 'id:/shop', project, 'implementation', 'ai'] as const
    expect(await setProjectStepMode(...args)).toBe(isSet)
    const change = { taskId: 'a', patch: { stepModes: { implementation: 'ai' } } }
    expect(begun).toEqual(isBegun ? [change] : [])
  }
  const { projectOverrides } = store.state.settingsDraft.tasks
  expect(projectOverrides['id:/shop']).toEqual({ stepModes: { implementation: 'ai' } })
})

// Task `a` is idle in the backlog and `b` has a running agent. Both need the question about their
// work before they are completed, and for `b` the agent has to be stopped first.
test('completing a task asks about its work from any column, after its agent was stopped', async () => {
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const { setTaskCompletionPresenter } = await import('./completion-question.ts')
  setConfirmationPresenter(() => Promise.resolve(true))
  // Null means that the question was closed without a choice, so neither task may be moved.
  setTaskCompletionPresenter(() => Promise.resolve(null))
  const [idle, running] = ['idle', 'running'].map(state => ({ state, step: 'implementation', threads: {} }))
  backend.answers.list_task_statuses = () =>
    ['backlog', 'implementing', 'done'].map(id => ({ id, label: id, role: id }))
  backend.answers.preview_task_completion = () => ({ action: 'nothing', files: 1, commits: 0, warnings: [] })
  // The same task `b` twice: with its agent running, and as the backend returns it after stopping
  // the agent.
  const [atWork, ended] = [running, idle].map(workflow =>
    task('b', { status: 'implementing', workflow } as unknown as Task),
  ) as [Task, Task]
  backend.answers.list_tasks = () => [task('a', { workflow: idle } as unknown as Task), atWork]
  backend.answers.stop_task_step = () => ended
  await store.ensureProjectTasks('id:/shop')
  for (const id of ['a', 'b']) expect(await store.moveTaskWithConfirmation(id, 'done')).toBeNull()
  const asked = backend.calls.flatMap(([name]) => (/^(stop|preview|move)_task/.test(name) ? [name] : []))
  // The first entry belongs to `a`, the other two to `b`. No `move_task` appears, because the
  // question wasn't answered.
  expect(asked).toEqual(['preview_task_completion', 'stop_task_step', 'preview_task_completion'])
})

// The undo is requested while the move is still held back. It has to end with the task in its old
// place, whatever the order in which the two calls finish.
test('undo reverts a move, even while it is being sent, and only then the layout', async () => {
  backend.answers.list_tasks = () => [task('a'), task('b', { rank: 2 })]
  await store.ensureProjectTasks('id:/shop')
  backend.answers.move_task = ({ taskId, status }: { taskId: string; status: string }) =>
    task(taskId, { status })
  const release = backend.hold('move_task')
  const moving = store.moveTaskWithConfirmation('a', 'done')
  await expect.poll(() => cached('a')?.status).toBe('done')
  const undoing = store.undo()
  release()
  await Promise.all([moving, undoing])
  const places = backend.calls.flatMap(([name, payload]) => (name === 'move_task' ? [payload] : []))
  // The old place is more than the column: `a` has rank 1 and `b` rank 2, so `a` goes back in
  // front of `b`.
  expect(places.at(-1)).toMatchObject({ taskId: 'a', status: 'backlog', beforeTaskId: 'b' })
  expect(cached('a')?.status).toBe('backlog')
  // The move has already been undone, so a second undo must not touch the task.
  await store.undo()
  expect(cached('a')?.status).toBe('backlog')
})

// Both tasks are moved to "done", and the columns are noted before the first undo and after each
// one.
test('undo reverts one move after the other, the last one first', async () => {
  backend.answers.list_tasks = () => [task('a'), task('b')]
  await store.ensureProjectTasks('id:/shop')
  backend.answers.move_task = ({ taskId, status }: { taskId: string; status: string }) =>
    task(taskId, { status })
  const places = () => ['a', 'b'].map(id => cached(id)?.status)
  for (const id of ['a', 'b']) await store.moveTaskWithConfirmation(id, 'done')
  const seen = [places()]
  for (let time = 0; time < 2; time++) {
    await store.undo()
    seen.push(places())
  }
  // Task `b` was moved last and returns first. The second undo then brings back `a`.
  expect(seen).toEqual([
    ['done', 'done'],
    ['done', 'backlog'],
    ['backlog', 'backlog'],
  ])
})

// Completing with "none" leaves git alone, so undo can reopen the task. With "run" the work was
// merged, which moving the task back wouldn't revert, so it stays done.
test('undo reopens a completed task, unless git was changed', async () => {
  const complete = () => Promise.resolve(task('a', { status: 'done' }))
  await store.ensureProjectTasks('id:/shop')
  backend.answers.move_task = ({ status }: { status: string }) => task('a', { status })
  backend.answers.complete_task = complete
  await store.finishTask('a', 'none', () => store.completeTask('a'))
  await store.undo()
  expect(cached('a')?.status).toBe('backlog')
  await store.finishTask('a', 'run', () => store.completeTask('a'))
  await store.undo()
  expect(cached('a')?.status).toBe('done')
})

// A toast with Undo is only due if saving removes text that was there. Adding to a description or
// writing the first plan removes nothing.
test('a text that was saved over can be brought back, and one that was only continued needs no Undo', async () => {
  await store.ensureProjectTasks('id:/shop')
  // `now` is the backend's copy of the task. Each update changes it and returns the result, so
  // later edits build on earlier ones.
  let now = task('a', { body: 'Apples by Easter', attachments: ['pear.png'], plan: null })
  store.state.tasks.byProject['id:/shop']!.byId.a = now
  const change = (patch: Partial<Task>) => (now = { ...now, ...patch })
  backend.answers.update_task = ({ patch }: { patch: Partial<Task> }) => change(patch)
  backend.answers.update_task_plan = ({ markdown }: { markdown: string }) =>
    change({ plan: { markdown, workstreams: [] } })
  toasts.value = []
  // The new description begins with the whole old one, so nothing is lost. The plan below was null
  // before.
  await store.updateTask('a', { body: 'Apples by Easter, pears later', attachments: ['pear.png'] })
  await store.updateTaskPlan('a', 'Ask the growers')
  expect(toasts.value).toEqual([])

  // The last argument gives the text that is being saved over. This time the old text isn't
  // continued, so both edits must offer Undo.
  await store.updateTask('a', { body: '', attachments: [] }, { body: 'Apples by Easter, pears later' })
  await store.updateTaskPlan('a', 'x', 'Ask the growers')
  expect(toasts.value).toMatchObject([{ title: 'Replaced the description' }, { title: 'Replaced the plan' }])
  // The plan was replaced last and comes back first. The second undo restores the description
  // together with its attachment.
  await store.undo()
  await store.undo()
  expect(cached('a')).toMatchObject({
    body: 'Apples by Easter, pears later',
    attachments: ['pear.png'],
    plan: { markdown: 'Ask the growers' },
  })
})

// An unsent comment belongs to its task: it has to come back when the deletion is undone, and must
// go once that is no longer possible.
test('text on a deleted task is restored with it, and deleted when Undo expires', async () => {
  const { useSharedDrafts } = await import('../workspace/drafts/shared-drafts.ts')
  const path: DraftPath = ['task', 'a', 'id:/shop', 'new-comment', 'body']
  await store.ensureProjectTasks('id:/shop')
  useSharedDrafts().set({ paneId: 'p', path, value: 'Ask about Easter and', lifetime: {} })
  backend.answers.delete_task = () => {
    // The event removes the task from the cache before the reply with the batch arrives.
    backend.emit('tasks:changed', { upserted: [], removedIds: ['a'] })
    return { batchId: 'b' }
  }
  backend.answers.purge_deleted_tasks = () => null
  backend.answers.restore_task_batch = () => [task('a')]
  await store.deleteTask('a')
  // The backend can't restore the task at first, for example because it is being restarted. Undo must then be possible again.
  const restore = backend.answers.restore_task_batch
  delete backend.answers.restore_task_batch
  await store.undo()
  expect(cached('a')).toBeUndefined()
  backend.answers.restore_task_batch = restore
  await store.undo()
  expect(cached('a')).toBeDefined()
  expect(useSharedDrafts().get('p', path)?.value).toBe('Ask about Easter and')
  await store.deleteTask('a')
  // Removing the toast stands for its expiry, after which the deletion is final. The draft is
  // cleared some time later, hence the poll.
  toasts.value = []
  await expect.poll(() => useSharedDrafts().get('p', path)).toBeUndefined()
})

// The draft of a comment is shared through the backend in both directions: an event brings in text
// from another device, and text written here is sent out.
test('a comment begun on the phone appears on the computer, and disappears once it is sent', async () => {
  const { useSharedDrafts } = await import('../workspace/drafts/shared-drafts.ts')
  const path: DraftPath = ['task', 'a', 'id:/shop', 'new-comment', 'body']
  const key = JSON.stringify(['a', 'id:/shop'])
  const read = () => useSharedDrafts().get('p', path)?.value
  // Acts as the other device: it changes the text held by the backend and then tells the page
  // about it.
  const tell = (text: string) => {
    backend.taskComments[key] = text
    backend.emit('task:comment-draft', { key, text })
  }
  tell('Ask about')
  expect(read()).toBe('Ask about')
  useSharedDrafts().set({ paneId: 'p', path, value: 'Ask about Easter', lifetime: {} })
  // Sending may happen some time after the draft was set, so the test waits for it.
  await expect.poll(() => backend.taskComments[key]).toBe('Ask about Easter')
  tell('')
  expect(read()).toBeUndefined()
})

// Starting an agent without words the user hasn't saved or sent would leave them unread. The store
// therefore asks about what it can't save itself, and saves a changed description on its own.
test('moving a task to its agent asks first if there is unsaved text on it', async () => {
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const asked: string[] = []
  setConfirmationPresenter(({ title }) => {
    asked.push(title)
    return Promise.resolve(false)
  })
  const ofAgents = {
    title: 'A',
    body: 'Old',
    overrides: { stepModes: { planning: 'ai' } },
    facts: { blocked: false },
  }
  backend.answers.list_tasks = () => [task('a', ofAgents as unknown as Task)]
  backend.answers.list_task_statuses = () =>
    ['backlog', 'todo', 'done'].map(id => ({ id, label: id, role: id }))
  backend.answers.get_effective_project_task_settings = () => ({ effective: {}, sizes: {} })
  backend.answers.move_task = ({ status }: { status: string }) => task('a', { ...ofAgents, status } as never)
  await store.ensureProjectTasks('id:/shop')
  const write = (field: string[], value: string): StoredPaneDraft => ({
    paneId: 'p',
    path: ['task', 'a', 'id:/shop', ...field],
    value,
  })
  const comment = write(['new-comment', 'body'], 'Mind the cents')
  // There is a second review after `r1`, so instructions for fixing the first one are out of date
  // and aren't asked about.
  const reviews = ['r1', 'r2'].map(id => ({ id, runId: id, data: { findings: [] } }))
  store.state.tasks.timelines.a = { entries: [], loaded: true, reviews: reviews as never }
  const old = write(['fix-instructions', 'r1'], 'Shorter')
  // Only two of these four drafts count. The title equals the saved one, and the instructions
  // belong to the earlier review, so the question names just the plan and the comment.
  store.state.paneDrafts = [write(['plan', 'text'], 'New'), comment, write(['title'], 'A'), old]
  expect(await store.moveTaskWithConfirmation('a', 'todo')).toBeNull()
  expect(asked).toEqual(['Start on #1 without your new plan and comment?'])
  // The presenter still answers no, so this result shows that nothing was asked.
  expect(await store.moveTaskWithConfirmation('a', 'done')).toMatchObject({ status: 'done' })
  // After an approval without the comment, completing the task doesn't ask about the same comment again.
  setConfirmationPresenter(({ title }) => Promise.resolve(!!asked.push(title)))
  asked.length = 0
  await store.mayLeaveWords('a', 'Approve')
  await store.mayLeaveWords('a', 'Complete')
  expect(asked).toHaveLength(1)
  // The words differ from those that the user agreed to leave, so the question is due again.
  store.state.paneDrafts = [write(['new-comment', 'body'], 'Mind the cents, please')]
  await store.mayLeaveWords('a', 'Complete')
  expect(asked).toHaveLength(2)
  // Text that was written but not saved is saved before the task is moved.
  const saved: unknown[] = []
  backend.answers.update_task = ({ patch, over }: Record<string, unknown>) => {
    // Two entries are added per call: the new text, and the text it replaces, which lets the
    // backend compare it with its own.
    saved.push(patch, over)
    return task('a', { ...ofAgents, body: 'New' } as never)
  }
  store.state.paneDrafts = [write(['body', 'text'], 'New')]
  expect(await store.moveTaskWithConfirmation('a', 'todo')).toMatchObject({ status: 'todo' })
  expect(saved).toEqual([{ body: 'New' }, { body: 'Old' }])
})

test('a toast says that a move has started an agent, and can stop it', async () => {
  const statuses = ['backlog', 'todo'].map(id => ({ id, label: id, role: id }))
  const at = (status: string, state: string) =>
    task('a', {
      status,
      overrides: { stepModes: { planning: 'ai' } },
      facts: { blocked: false },
      workflow: { step: 'planning', state, threads: {} },
    } as unknown as Task)
  backend.answers.list_task_statuses = () => statuses
  backend.answers.list_tasks = () => [at('backlog', 'idle')]
  backend.answers.get_effective_project_task_settings = () => ({ effective: {}, sizes: {} })
  backend.answers.move_task = ({ status }: { status: string }) =>
    at(status, status === 'todo' ? 'running' : 'idle')
  await store.ensureProjectTasks('id:/shop')
  toasts.value = []
  await store.moveTaskWithConfirmation('a', 'todo')
  await expect.poll(() => toasts.value).toMatchObject([{ title: 'An agent plans #1' }])
  // The mock's type only has an id, so the actions need a cast. Clicking is done by calling the
  // handler.
  const [{ actions }] = toasts.value as unknown as [{ actions: { onClick: () => void }[] }]
  actions[0]!.onClick()
  await expect.poll(() => toasts.value).toMatchObject([{ title: '#1 is back in backlog' }])
  expect(backend.calls.findLast(([name]) => name === 'move_task')![1]).toMatchObject({
    status: 'backlog',
    cancelRunningStep: true,
  })
})

// Goes through the questions that can come before a completion: what to do with the work, a busy
// agent, unsaved words on a task that starts next, and open sub-tasks. A refusal at any of these
// gives null.
test('completing a task confirms what happens with its work, and warns of tasks that start without it', async () => {
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const { setTaskCompletionPresenter } = await import('./completion-question.ts')
  const warnings: string[] = []
  let choice: 'run' | 'skip' = 'run'
  setTaskCompletionPresenter(({ preview }) => {
    warnings.push(...preview.warnings)
    return Promise.resolve(choice)
  })
  const asked: string[] = []
  setConfirmationPresenter(({ title, description }) => {
    asked.push(`${title} ${description}`)
    return Promise.resolve(false)
  })
  // Task 2 waits only for `a` and has its planning done by an agent, so completing `a` starts it.
  // It has a worktree of its own and wouldn't see work that isn't merged.
  const waiting = {
    number: 2,
    status: 'todo',
    envId: 'wt:/b',
    blockedBy: ['a'],
    overrides: { stepModes: { planning: 'ai' } },
    facts: { blocked: true, openBlockerIds: ['a'] },
  }
  const done = task('a', {
    envId: 'wt:/a',
    blockedBy: [],
    workflow: { threads: { implementation: ['builder'] } },
  } as unknown as Task)
  // Task 3 shares the worktree of `a`, so its changes would be merged as well.
  const beside = task('c', { number: 3, status: 'todo', envId: 'wt:/a' })
  backend.answers.list_tasks = () => [done, task('b', waiting as unknown as Task), beside]
  backend.answers.list_task_statuses = () => ['todo', 'done'].map(id => ({ id, label: id, role: id }))
  backend.answers.get_effective_project_task_settings = () => ({ effective: {}, sizes: {} })
  let files = 1
  backend.answers.preview_task_completion = () => ({ action: 'nothing', files, commits: 0, warnings: [] })
  await store.ensureProjectTasks('id:/shop')
  backend.answers.update_task_overrides = () => done
  expect(await store.confirmTaskCompletion('a', 'complete')).toBe('run')
  expect(warnings).toEqual([
    "#2 waits for it and starts now, without what isn't merged.",
    '#3 is worked on in the same worktree. A merge takes that along, finished or not.',
  ])
  const merges = () => backend.calls.filter(([name]) => name === 'update_task_overrides')
  // The preview said that nothing would be done with the work, so choosing to merge is first saved
  // as an override of the task.
  expect(merges()).toEqual([
    ['update_task_overrides', { taskId: 'a', patch: { postCompletionAction: 'migrateToProject' } }],
  ])
  choice = 'skip'
  expect(await store.confirmTaskCompletion('a', 'complete')).toBe('skip')
  // Skipping the merge doesn't approve the task, so it must still be approved.
  expect(await store.confirmTaskCompletion('a', 'approve')).toBe('none')
  // Still the one call from before: skipping must not change the task's settings.
  expect(merges()).toHaveLength(1)
  // With no files and no commits there is nothing to decide, so the answer is "none" without a
  // question.
  files = 0
  expect(await store.confirmTaskCompletion('a', 'complete')).toBe('none')
  // The thread is listed in the workflow of `a`, which is how the store knows that this agent
  // works on the task.
  store.state.aiThreadSummaries.builder = { busy: true, pending: [] as unknown } as AiThreadSummary
  expect(await store.confirmTaskCompletion('a', 'complete')).toBeNull()
  // `splice` also empties the list, so the next check sees only its own question.
  expect(asked.splice(0)[0]).toContain('Complete #1 while its agent works?')
  // The draft is on task 2, not on the one being completed, but its agent would start without it.
  // The thread of `a` is still busy here, yet this question comes first and its refusal ends the
  // matter.
  store.state.paneDrafts = [{ paneId: 'p', path: ['task', 'b', 'id:/shop', 'body', 'text'], value: 'New' }]
  expect(await store.confirmTaskCompletion('a', 'complete')).toBeNull()
  expect(asked.splice(0)).toEqual([
    "Start on #2 without your new description? An agent starts on it once #1 is done. You haven't saved or sent it yet.",
  ])
  store.state.aiThreadSummaries = {}
  // Task 2 no longer waits for `a` but is now a part of it, which leads to another question.
  backend.emit('tasks:changed', {
    upserted: [task('b', { number: 2, status: 'todo', blockedBy: [], parentId: 'a' })],
    removedIds: [],
  })
  expect(await store.confirmTaskCompletion('a', 'complete')).toBeNull()
  expect(asked).toEqual(["Complete #1 before its sub-tasks? #2 belongs to it and isn't done."])
})

// The answer only holds for what the question showed. After a yes the store looks again, and asks
// once more with a warning if the preview or the task's column has changed.
test('a completion is confirmed again if its effects have changed', async () => {
  const { setTaskCompletionPresenter } = await import('./completion-question.ts')
  const asked: [string | null, string[]][] = []
  let targetBranch = 'main'
  setTaskCompletionPresenter(({ preview }) => {
    // Noted before anything changes, so an entry holds what the user saw and not what happened
    // while the question was open.
    asked.push([preview.targetBranch, preview.warnings])
    // While the question is open, another branch is checked out. After that, an agent moves the task.
    if (asked.length === 2) backend.emit('tasks:changed', { upserted: [inStatus('done')], removedIds: [] })
    targetBranch = 'discounts'
    return Promise.resolve('run')
  })
  const inStatus = (status: string) => task('a', { status, workflow: { threads: {} } } as unknown as Task)
  backend.answers.list_tasks = () => [inStatus('backlog')]
  backend.answers.preview_task_completion = () => ({
    action: 'migrateToProject',
    files: 1,
    commits: 0,
    paths: ['cart.ts'],
    targetBranch,
    warnings: [],
  })
  await store.ensureProjectTasks('id:/shop')
  expect(await store.confirmTaskCompletion('a', 'complete')).toBe('run')
  // The branch changes during the first question and the column during the second. Nothing changes
  // during the third, so its answer is accepted.
  expect(asked).toEqual([
    ['main', []],
    ['discounts', ['This has changed since you read it.']],
    ['discounts', ['It was moved to Done since you read it.']],
  ])
})

// The rounds share one store, so a result is compared with that of the round before. Only a
// message that is new is told.
test('completing a task only reports why its worktree was kept after the merge', async () => {
  const merged = { action: 'migrateToProject', outcome: 'succeeded' } as const
  const message = 'the worktree stays, as a terminal is used there'
  backend.answers.list_tasks = () => [task('a', { envId: 'wt:/w' })]
  await store.ensureProjectTasks('id:/shop')
  for (const [postCompletion, told] of [
    [null, []],
    [merged, []],
    [{ ...merged, message }, ['The worktree stays, as a terminal is used there.']],
    // If the result is the same as before, it must not be reported again.
    [{ ...merged, message }, []],
  ] as const) {
    const done = task('a', { envId: 'wt:/w', status: 'done' })
    backend.answers.complete_task = () => ({ ...done, workflow: { ...done.workflow, postCompletion } })
    toasts.value = []
    await store.completeTask('a')
    // `toMatchObject` also compares the length of arrays, so an empty list demands that no toast
    // is shown.
    expect(toasts.value).toMatchObject(told.map(description => ({ description })))
  }
})

// The list is at revision 4, and three changes arrive out of order while it is requested. They
// have to be applied as 5, 6, 7, which leaves the title of the last one.
test('summaries apply changes in order, and are loaded again after a gap', async () => {
  const title = () => store.state.tasks.summaries?.['id:/shop']?.tasks[0]?.title
  const release = backend.hold('list_task_summaries')
  const loading = store.ensureProjectTaskSummaries('id:/shop')
  // Waits until the request is under way, since a change is only queued from then on. An earlier
  // one would be dropped, as there is no list yet.
  await expect.poll(() => backend.countCalls('list_task_summaries')).toBe(1)
  for (const revision of [7, 5, 6]) backend.emit('task-summary:changed', summary(revision))
  release()
  await loading
  expect(title()).toBe('at 7')
  // Revision 6 is older than the 7 already applied, so its title must not appear.
  backend.emit('task-summary:changed', summary(6, 'old'))
  expect(title()).toBe('at 7')
  backend.answers.list_task_summaries = () => ({ epoch: 1, revision: 9, tasks: summary(9).upserted })
  // After 7 this change leaves out 8, so it isn't applied and the list is requested again. The
  // title "at 9" can only come from the new list, as the change has another one.
  backend.emit('task-summary:changed', summary(9, 'after a gap'))
  await expect.poll(title).toBe('at 9')
  expect(backend.countCalls('list_task_summaries')).toBe(2)
})

// Both worktrees disappear after a merge. The tab for `/w` is in the background and is closed,
// while `/v` was opened last and stays because the user is looking at it.
test('the tab with changes of a removed worktree is closed, unless it is active', async () => {
  let worktrees = ['/w', '/v'].map(path => ({ path, folder: path, branch: path, displayName: null }))
  backend.answers.list_git_worktrees = () => worktrees
  backend.answers.get_git_repo_snapshot = () => ({ summary: {}, recentCommits: [] })
  await store.ensureProjectTasks('id:/shop')
  await store.refreshProjectEnvs('id:/shop')
  const open = (path: string) => store.openGitWorktreePaneInDedicatedTab('id:/shop', '/shop', path, path)
  await open('/w')
  const here = await open('/v')
  worktrees = []
  const event = { kind: 'postCompletionFinished', action: 'migrateToProject', outcome: 'succeeded' }
  // This event reports that the merge has finished, upon which the store looks at the worktrees
  // again.
  backend.emit('task-timeline:changed', {
    taskId: 'a',
    upserted: [{ id: 'e', taskId: 'a', event }],
    removedIds: [],
  } as never)
  const shown = () => store.state.tabs.flatMap(({ root }) => (root?.kind === 'terminal' ? root.id : []))
  await expect.poll(shown).toEqual([here!.paneId])
})

// Drafts are recognized by the text they quote. The same quote leads back to the first draft with
// its title and added words, while another quote begins a new one.
test('quoting the same message again continues its task draft', async () => {
  const quote = async (body: string) => {
    const { paneId } = (await store.openNewTaskPane('id:/shop', { body }))!
    const { draftId } = store.getPaneBinding(paneId) as TaskBinding
    // Closes the pane without a toast for undoing it; the draft itself stays in the state.
    const close = () => store.closeTabPane(store.state.activeTabId, paneId, { undoToast: false })
    return { draft: store.state.tasks.drafts[draftId!]!, close }
  }
  const first = await quote('> The till is locked')
  first.draft.title = 'Unlock it'
  // Opening the pane put an empty line after the quote, so this text becomes a paragraph of its
  // own.
  first.draft.body += 'By noon.'
  void first.close()
  const other = await quote('> The door is open')
  expect(other.draft).toMatchObject({ title: '', body: '> The door is open\n\n' })
  void other.close()
  // The second draft only quotes text, so the first one is found.
  expect(store.state.tasks.drafts[findLeftTaskDraft(store.state, 'id:/shop')!]).toBe(first.draft)
  const again = await quote('> The till is locked')
  expect(again.draft).toMatchObject({ title: 'Unlock it', body: '> The till is locked\n\nBy noon.' })
  again.draft.body = ''
  void again.close()
  expect((await quote('> The till is locked')).draft.body).toBe('> The till is locked\n\n')
})

// A draft that is still open in a pane isn't offered for continuing. Once its pane is closed it
// is, but a new task still begins empty.
test('a new task is empty, and an unfinished draft can be continued', async () => {
  const open = async () => {
    const { paneId } = (await store.openNewTaskPane('id:/shop'))!
    const binding = store.getPaneBinding(paneId) as TaskBinding
    return { paneId, id: binding.draftId!, draft: store.state.tasks.drafts[binding.draftId!]! }
  }
  const first = await open()
  first.draft.body = 'People want to give'
  expect(findLeftTaskDraft(store.state, 'id:/shop')).toBeUndefined()
  void store.closeTabPane(store.state.activeTabId, first.paneId, { undoToast: false })
  const second = await open()
  expect(second.draft.body).toBe('')
  expect(findLeftTaskDraft(store.state, 'id:/shop')).toBe(first.id)

  // The user begins another task before the backend has replied.
  second.draft.title = 'Gifts'
  backend.answers.create_task = () => ({ id: 'new', number: 9, title: 'Gifts', projectId: 'id:/shop' })
  // The creation is held back so that a third draft can be opened meanwhile. When the reply comes,
  // only the second draft may be removed, and the new pane must keep its own.
  const release = backend.hold('create_task')
  const { id: draftId, paneId } = second
  const { createTaskFromDraft } = await import('./create-task-from-draft.ts')
  const creating = createTaskFromDraft(store, { paneId, projectId: 'id:/shop', draftId })
  const third = await open()
  third.draft.title = 'Vouchers'
  release()
  await creating
  expect(store.state.tasks.drafts[draftId]).toBeUndefined()
  expect(store.getPaneBinding(third.paneId)).toMatchObject({ draftId: third.id })

  // Asking again while the third draft is in front returns that same draft. After the task board
  // has been opened, a new one begins.
  expect((await open()).id).toBe(third.id)
  await store.openTaskBoardPane('id:/shop')
  expect((await open()).id).not.toBe(third.id)
})
