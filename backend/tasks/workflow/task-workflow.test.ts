/*
 * Runs the task workflow from command to stored state, with agents whose turns the test itself
 * ends. The service sends its prompts to `puppets`, which collects them in `asked`; a test plays
 * the agent through `use` and `end`, and then polls `stands` until the task has reached the
 * expected state. `next(n)` ties the two together, so the numbers in a test count the prompts
 * since the last `start`. `start` makes the backend, both services and `asked` anew, also in the
 * middle of a test to act out a restart, while `led`, `archived`, `answer` and `refusal` keep
 * their values until a test changes them. Git answers null by default, so tests about worktrees
 * replace that answer and methods of `LinkedWorktrees`.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { planText } from '@shared/tasks/plan-text.ts'
import { toLimitError } from '@shared/ai/usage-limit.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { AgentWork, ThreadWork, WorkEnd } from '../../ai/work-threads.ts'
import type { AgentTool } from '../../ai/tools/tool-server.ts'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'
import { runShell } from '../../automations/shell.ts'
import { createAutomationsService } from '../../automations/automations-service.ts'
import { gitClient } from '../../git/git-client.ts'
import { askAboutFilesBy, type TrustQuestion } from '../../git/trust.ts'
import { LinkedWorktrees } from '../../git/worktrees/linked-worktrees.ts'
import { openBackend, type RunningBackend } from '../../service.ts'
import { storeSettings } from '../../settings/settings-service.ts'
import { createTasksService } from '../tasks-service.ts'

/**
 * One prompt that the service has sent. The agent's turn stays open until `end` is called, so the
 * test decides how long a step runs. Calling `end` again changes nothing, because the promise
 * behind it settles only once.
 */
interface Asked {
  work: ThreadWork
  prompt: string
  /**
   * The result of the tool is dropped. A test sees its effect in the task instead.
   */
  use: (tool: string, args: object) => void
  /**
   * Fields that are left out get the values of a turn that finished normally and said nothing.
   */
  end: (end?: Partial<WorkEnd>) => void
}

/**
 * Holds both the app's data and the project `shop`, so removing it clears away what a test has
 * stored there.
 */
let folder: string
let backend: RunningBackend
let service: ReturnType<typeof createTasksService>
let automations: ReturnType<typeof createAutomationsService>
let asked: Asked[]
/**
 * The listener that the service registers through `onTakenUp`. Calling it with a thread's id acts
 * as if the person had made that thread go on.
 */
let takeUp: (threadId: string) => void
/**
 * Gets its value only when the service waits for the end of a thread that was taken up. A test
 * must therefore wait until it is a function before calling it.
 */
let endTakenUp: () => void
/** Threads that the person has taken over by writing in them. */
const led = new Set<string>()
/**
 * Threads that the service has put away. They show whether an undone move also cleared away its
 * agent.
 */
const archived = new Set<string>()
/** Resolves when the person has answered what agents still ask at the end of their turns. */
let answer: Promise<void> | undefined
/** Error with which all agents refuse their prompts, if it is set. */
let refusal: Error | undefined
const projectId = 'p'

/** Agents whose answers the test decides. */
function puppets(): AgentWork {
  // Filled by `offerTools` and read when a tool is used, not when the prompt was sent, so a puppet
  // has the tools that were offered last.
  let tools: readonly AgentTool[] = []
  // Completes a partial result. For example, `end({ plan: 'x' })` becomes a turn with the outcome
  // `done`, an empty answer, the plan `x` and no error.
  const end = (more: Partial<WorkEnd> = {}): WorkEnd => ({
    outcome: 'done',
    answer: '',
    plan: null,
    error: null,
    ...more,
  })
  return {
    run: (work, prompt) =>
      new Promise((done, refuse) => {
        // Refused prompts aren't added to `asked`, so they don't shift the count that `next` waits
        // for.
        if (refusal) return refuse(refusal)
        asked.push({
          work,
          prompt,
          // The thread's id goes along with the arguments, because it is how a tool learns which
          // agent is calling. A name that wasn't offered throws here, which makes a misspelt tool
          // fail the test.
          use: (name, args) =>
            void tools
              .find(tool => tool.name === name)!
              .run(work.threadId, args as Record<string, unknown>, new AbortController().signal),
          end: more => done(end(more)),
        })
      }),
    // Hands the result on unchanged, but only after `answer` has resolved. While `answer` is
    // undefined, there is nothing to wait for.
    whenAnswered: async (_, result) => {
      await answer
      return result
    },
    // Fails with the same error as `run`, so a test that sets `refusal` closes both ways to an
    // agent.
    whenAsked: () => (refusal ? Promise.reject(refusal) : Promise.resolve()),
    // A thread can have several prompts, because fixes go to the agent that built the work. The
    // last one is the turn that may still be open. For an unknown thread, nothing happens.
    stop: threadId => asked.findLast(({ work }) => work.threadId === threadId)?.end({ outcome: 'stopped' }),
    archive: threadId => void archived.add(threadId),
    link() {},
    settleTask() {},
    withdraw() {},
    notify: () => Promise.resolve(true),
    findWorkerIn: () => null,
    promptedBy: () => [],
    chainOf: () => undefined,
    isLed: threadId => led.has(threadId),
    isShown: () => false,
    // Looks only at prompts since the last `start`, so a thread from before a restart has no known
    // folder.
    folderOf: id => asked.find(({ work }) => work.threadId === id)?.work.cwd ?? null,
    changedFiles: () => [],
    findSharedFiles: () => Promise.resolve([]),
    ask: () => Promise.resolve(''),
    // Replaces the whole list each time; lists from several calls aren't joined.
    offerTools: (_prefix, list) => void (tools = list),
    onWaiting: () => () => {},
    onTakenUp: listener => void (takeUp = listener),
    say: () => new Promise(() => {}),
    // Stays pending until the test calls `endTakenUp`, and then reports a normal end. That lets a
    // test see the step running before it ends.
    end: () => new Promise(done => (endTakenUp = () => done(end()))),
  }
}
/**
 * Opens everything on the data folder named by `ORVO_DATA`. Called again after `stop`, it finds
 * the tasks of the same test, while `asked` is empty and `next` counts from 1 again.
 */
function start(): void {
  asked = []
  backend = openBackend(() => {})
  const work = puppets()
  service = createTasksService(backend, work)
  automations = createAutomationsService(backend, {
    work,
    // Automations call commands through the same `run` as the tests. Only the list of thread
    // summaries is answered here, with an empty one.
    invoke: (name, payload) =>
      Promise.resolve(name === 'list_ai_thread_summaries' ? [] : run(name, payload)) as never,
    commentOnTask: service.comment,
    findTaskWork: service.findWork,
    runShell,
  })
  // This can't be done earlier, as the two services need each other: the automations are built
  // with methods of the tasks service, which then gets their workflows.
  service.useAutomations(automations.workflows)
}
/**
 * The service's closing isn't awaited, so agents may still end after the records are closed. The
 * test about a restart depends on that order.
 */
function stop(): void {
  void service.close!()
  backend.close()
}
/**
 * Looks for a command in the tasks service first, then in the automations. The result may be a
 * promise for some commands, which is why callers wrap it in `Promise.resolve` where they wait for
 * it.
 */
function run<N extends CommandName>(name: N, payload: CommandPayload<N>): CommandResult<N> {
  return (service.handlers[name] ?? automations.handlers[name])!(payload) as CommandResult<N>
}
/**
 * Without neighbours, the task gets no particular place in its column. `more` is spread last, so a
 * test can still name one through `beforeTaskId`.
 */
const move = (task: Task, status: string, more = {}) =>
  Promise.resolve(
    run('move_task', { taskId: task.id, status, beforeTaskId: null, afterTaskId: null, ...more }),
  )
const add = (title: string, status = 'todo', size = 'm') =>
  run('create_task', {
    projectId,
    draft: { title, body: '', status, size, parentId: null, attachments: [] },
  })
/**
 * Reads the task again, because the object that `add` returned doesn't follow later changes.
 */
const get = (task: Task) => run('get_task', { taskId: task.id })!.task
const stands = (task: Task) => {
  const { status, workflow } = get(task)
  return [status, workflow.state, workflow.step, workflow.reason].filter(Boolean).join(' ')
}
/**
 * The count must match exactly. Too few prompts let the poll time out, and so do too many that are
 * already there, so this also notices a step that was started twice. It returns the newest prompt:
 * `next(3)` gives `asked[2]`.
 */
const next = async (count = 1): Promise<Asked> => {
  await expect.poll(() => asked.length).toBe(count)
  return asked[count - 1]!
}
/** Lets agents split a task into two parts. The plan then waits for the person. */
async function split(...slices: [object, object]): Promise<Task> {
  // The size `xl` is what makes the first agent split the task instead of planning it.
  const task = add('Large', 'todo', 'xl')
  const splitter = await next()
  splitter.use('propose_task_slices', { slices })
  splitter.end()
  // Both parts are planned at the same time, as prompts 2 and 3. Tests that begin with `split`
  // therefore go on counting at `next(4)`.
  await next(3)
  for (const planner of asked.slice(1)) planner.end({ plan: 'Plan of it' })
  await expect.poll(() => stands(task)).toBe('todo idle planning proposalPending')
  return task
}
/**
 * Accepts the plan as it was proposed and returns the new sub-tasks. The type promises two; a plan
 * with a single part leaves the second one undefined.
 */
function acceptSlices(task: Task): [Task, Task] {
  run('accept_task_slice_proposal', { proposalId: get(task).workflow.pendingProposalId!, edits: [] })
  return run('list_tasks', { projectId }).filter(({ parentId }) => parentId === task.id) as [Task, Task]
}
/**
 * `tasks` is spread after the default, so a test could turn the recap on. The cast is needed
 * because only a part of the settings is given.
 */
function set(tasks: object): void {
  storeSettings(backend, { tasks: { generateReviewRecap: false, ...tasks } } as unknown as AppSettings)
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-steps-'))
  // Must be set before `start`, since no path is passed when the backend is opened.
  process.env.ORVO_DATA = join(folder, 'data')
  // The folder has to exist, because `TaskPlaces.requireRoot` throws for a project whose folder is
  // missing, and no step would begin.
  mkdirSync(join(folder, 'shop'))
  // Git reports that the project isn't in a repository.
  vi.spyOn(gitClient, 'run').mockResolvedValue(null as never)
  start()
  // Written straight into the stored documents, so no command for adding a project is needed. The
  // id matches the one that `add` uses.
  backend.database.documents.put('project', projectId, {
    id: projectId,
    path: join(folder, 'shop'),
    scriptGroups: [],
  })
  set({})
})
afterEach(() => {
  // The backend is closed before its folder is removed, so its files aren't deleted while they are
  // in use.
  stop()
  delete process.env.ORVO_DATA
  rmSync(folder, { recursive: true, force: true })
})

// The prompts are, in order, 1 planner, 2 builder, 3 reviewer, 4 fixer, 5 second reviewer and 6
// fixer again. The person decides twice: after the plan, and after the approval.
it('runs plan, implementation, review and fixes, and stops where a person decides', async () => {
  const task = add('Notes')
  const planner = await next()
  expect(stands(task)).toBe('todo running planning')
  expect(planner.work.readOnly).toBe(true)
  planner.use('write_task_plan', { markdown: 'Write them.' })
  planner.end()
  await expect.poll(() => stands(task)).toBe('planned idle planning')
  expect(get(task).plan?.markdown).toBe('Write them.')

  await move(task, 'implementing')
  const builder = await next(2)
  expect(builder.prompt).toContain('Write them.')
  builder.end()
  const reviewer = await next(3)
  const finding = { severity: 'major', body: 'Sign them.' }
  reviewer.use('report_task_review', { verdict: 'changesRequested', findings: [finding] })
  reviewer.end()
  const fixer = await next(4)
  // The fixes go to the thread that built the work, so that its agent still knows what it did. It
  // is a new entry in `asked` all the same.
  expect(fixer.work.threadId).toBe(builder.work.threadId)
  expect(fixer.prompt).toContain('Sign them.')
  fixer.end()
  // This agent has no tools, so it answers with JSON.
  ;(await next(5)).end({ answer: 'Good.\n```json\n{"verdict":"approve"}\n```' })
  await expect.poll(() => stands(task)).toBe('humanReview idle')

  run('request_task_fixes', { taskId: task.id, findings: [{ body: 'Shorter, please.' }] })
  expect((await next(6)).prompt).toContain('Shorter, please.')
})

// The repository is a real one, because the question depends on what is on the disk, while calls
// through `gitClient` still answer null.
it('asks the person about a repository that they have just added, and begins after their yes', async () => {
  execFileSync('git', ['init', '--quiet', join(folder, 'shop')])
  const questions: TrustQuestion[] = []
  let say = (_isTrusted: boolean) => {}
  askAboutFilesBy(question => {
    questions.push(question)
    // Keeps the question open until the test calls `say`, so the state in between can be checked.
    return new Promise(resolve => (say = resolve))
  })
  const task = add('ログイン')
  await expect.poll(() => questions.length).toBe(1)
  // The step already counts as running while the person is asked, but no agent has got a prompt.
  expect([stands(task), asked.length]).toEqual(['todo running planning', 0])
  say(true)
  ;(await next()).end({ plan: 'Plan of it' })
  await expect.poll(() => stands(task)).toBe('planned idle planning')
  // The project isn't asked about a second time within the step once the person has agreed.
  expect(questions.length).toBe(1)
})

// An agent's turn can end while a question of its is still open. Its work may change with the
// answer, so the step stays in `implementation` until then.
it('reviews no work whose agent still waits for an answer after its turn', async () => {
  let say = () => {}
  answer = new Promise(resolve => (say = resolve))
  const task = add('Notes', 'implementing')
  ;(await next()).end()
  // That nothing happens can't be polled for. The pause gives a review that starts too early the
  // time to show up in `asked`.
  await new Promise(resolve => setTimeout(resolve, 50))
  expect([stands(task), asked.length]).toEqual(['implementing running implementation', 1])
  say()
  expect((await next(2)).work.readOnly).toBe(true)
  // `start` doesn't reset this, so the test does it for those after it.
  answer = undefined
})

// The first turn without a plan leads to a reminder that names the tool, the second to an error.
// The agent's words are never stored as the plan. After a retry, a plan that comes with the end of
// the turn is accepted, even without the tool.
it('accepts no other text of an agent as a plan', async () => {
  const task = add('Notes')
  ;(await next()).end({ answer: 'There is no tool to write it with.' })
  const reminded = await next(2)
  expect(reminded.prompt).toContain('write_task_plan')
  reminded.end({ answer: 'There is still none.' })
  await expect.poll(() => get(task).workflow.error).toContain('without a plan')
  expect(get(task).plan).toBeUndefined()
  run('retry_task_step', { taskId: task.id })
  ;(await next(3)).end({ plan: 'Write them.' })
  await expect.poll(() => get(task).plan?.markdown).toBe('Write them.')
})

it('begins no task that a person has only put into "Planned"', async () => {
  const task = add('Gift cards', 'backlog')
  await move(task, 'planned')
  const noted = add('Newsletter', 'planned')
  await expect.poll(() => [task, noted].map(stands)).toEqual(Array(2).fill('planned idle planning'))
  await move(task, 'implementing')
  await next()
  // Undoing the move must not start the next step either.
  await move(task, 'planned', { cancelRunningStep: true, isWayBack: true })
  await expect.poll(() => stands(task)).toBe('planned idle planning')
  expect(asked).toHaveLength(1)
  // Agents begin on planned tasks by themselves from now on, but not on those that were planned before.
  set({ reviewPlans: false })
  // Prompt 2 belongs to this task. If the new setting also applied to tasks that were planned
  // before, theirs would be in `asked` as well.
  await move(add('At once', 'backlog'), 'planned')
  expect((await next(2)).prompt).toContain('At once')
  expect([task, noted].map(stands)).toEqual(Array(2).fill('planned idle planning'))
})

// Changing a step from people to agents would hand over work that a person is in the middle of.
// The service therefore notes the former mode as an override on tasks that are in that step, and
// only later tasks follow the new setting.
it('leaves tasks to the people who work on them when agents get a step from now on', async () => {
  set({ stepModes: { implementation: 'human' } })
  const mine = add('Mine', 'implementing')
  await new Promise(resolve => setTimeout(resolve, 50))
  set({ stepModes: { implementation: 'ai' } })
  await expect.poll(() => get(mine).overrides).toEqual({ stepModes: { implementation: 'human' } })
  add('Later', 'implementing')
  expect((await next()).prompt).toContain('Later')
  expect(stands(mine)).toBe('implementing idle')
  // Taking the override back makes the task eligible for an agent. It has to queue, because
  // `Later` is still being implemented.
  run('update_task_overrides', { taskId: mine.id, patch: { stepModes: { implementation: 'ai' } } })
  await expect.poll(() => stands(mine)).toBe('implementing queued implementation capacity')
})

it("sends an agent the images in a task's comments", async () => {
  const task = add('Notes', 'backlog')
  run('add_task_comment', { taskId: task.id, body: 'It looks so.', attachments: ['picture'] })
  await move(task, 'todo')
  expect((await next()).work.pictureIds).toEqual(['picture'])
})

// The order matters here: the old agent ends after `stop` but before `start`, so its failure comes
// when the records are closed. The step is then found as stopped, runs again when the thread is
// taken up, and leads to the review once that ends.
it('continues with an agent whose question is answered after a restart', async () => {
  const task = add('Notes', 'implementing')
  // Taken out of `asked` now, because `start` replaces that list.
  const { end, work } = await next()
  const { threadId } = work
  await expect.poll(() => stands(task)).toBe('implementing running implementation')
  // Orvo ends, and its agents with it, some only after the records are closed. The step must not count as failed.
  stop()
  end({ outcome: 'failed', error: 'The agent was closed.' })
  start()
  await expect.poll(() => stands(task)).toBe('implementing stopped implementation')
  takeUp(threadId)
  await expect.poll(() => stands(task)).toBe('implementing running implementation')
  await expect.poll(() => typeof endTakenUp).toBe('function')
  endTakenUp()
  // This is the first prompt since the restart. The thread that was taken up got none from the
  // service.
  expect((await next()).work.link).toMatchObject({ step: 'review' })
})

// With one place for planning, `two` waits until `one` has its plan. Later, `two` holds that place
// while `three` and `urgent` wait. Raising the limit from 1 to 2 frees exactly one place, and it
// goes to `urgent`, which was moved ahead of `three`, although `three` was added first.
it('respects the limits of parallel steps, and continues when one ends', async () => {
  set({ maxParallel: { planning: 1, implementation: 1, review: 1 } })
  const [one, two] = [add('one'), add('two')]
  const first = await next()
  await expect.poll(() => stands(two)).toBe('todo queued planning capacity')
  first.use('write_task_plan', { markdown: 'x' })
  first.end()
  expect((await next(2)).work.title).toContain('two')
  expect(stands(one)).toBe('planned idle planning')
  const [three, urgent] = [add('three'), add('urgent')]
  await expect.poll(() => stands(urgent)).toBe('todo queued planning capacity')
  await move(urgent, 'todo', { beforeTaskId: three.id })
  set({ maxParallel: { planning: 2, implementation: 1, review: 1 } })
  expect((await next(3)).work.title).toContain('urgent')
})

it('asks before a running agent is stopped, and never runs a step twice', async () => {
  const task = add('Notes')
  await next()
  // The error starts with a fixed code, so the caller can tell this refusal from others and ask
  // the person. Nothing has changed until the move is repeated with `cancelRunningStep`.
  await expect(move(task, 'backlog')).rejects.toThrow(/^stepRunning:/)
  await move(task, 'backlog', { cancelRunningStep: true })
  expect(stands(task)).toBe('backlog idle')

  await move(task, 'todo')
  await next(2)
  // A restart must not begin the step again by itself. It is left as stopped until somebody
  // retries it.
  stop()
  start()
  await expect.poll(() => stands(task)).toBe('todo stopped planning')
  run('retry_task_step', { taskId: task.id })
  await next()
  // The step is running already, so this retry has no effect. The check that `asked` has a single
  // entry, after the pause below, covers both this and the deletion.
  run('retry_task_step', { taskId: task.id })
  expect(stands(task)).toBe('todo running planning')
  const { batchId } = run('delete_task', { taskId: task.id, deleteChildren: false })
  await new Promise(done => setTimeout(done, 50))
  expect(asked).toHaveLength(1)
  run('restore_task_batch', { batchId })
  const { timeline } = run('get_task', { taskId: task.id })!
  // Restoring a task doesn't bring back its agent, so the step comes back as stopped, and the
  // timeline says so.
  expect([stands(task), timeline.at(-1)?.event?.kind]).toEqual(['todo stopped planning', 'stepStopped'])

  // The person may have pressed "Stop" for an earlier run. That must not stop the current one.
  run('retry_task_step', { taskId: task.id })
  await next(2)
  const { runId } = get(task).workflow
  // The id belongs to no current run, so the command is refused and the step goes on. With the id
  // from the task itself, the same command stops it.
  const late = Promise.resolve(run('stop_task_step', { taskId: task.id, runId: 'earlier' }))
  await expect(late).rejects.toThrow('#1 had gone on')
  expect(stands(task)).toBe('todo running planning')
  await Promise.resolve(run('stop_task_step', { taskId: task.id, runId: runId! }))
  expect(stands(task)).toBe('todo stopped planning')
})

// Three rounds remove the blocker and bring it back: by deleting it, by completing it, and by
// deleting it again. In the first two, the agent that had begun is withdrawn and the task returns
// to `planned`. In the third, the person has written in the agent's thread, so the work goes on.
it('blocks a task again when its blocker is restored, unless somebody has worked on it since', async () => {
  set({ stepModes: { planning: 'human', implementation: 'ai', review: 'ai' }, reviewPlans: false })
  const [first, later] = [add('First', 'backlog'), add('Later', 'backlog')] as const
  run('set_task_blocked_by', { taskId: later.id, blockerIds: [first.id] })
  await move(later, 'planned')
  const remove = () => run('delete_task', { taskId: first.id, deleteChildren: false }) as { batchId: string }
  // Each entry makes the change and returns the function that takes it back.
  const ways = [
    () =>
      Promise.resolve(remove()).then(
        ({ batchId }) =>
          () =>
            run('restore_task_batch', { batchId }),
      ),
    () => move(first, 'done').then(() => () => move(first, 'backlog', { isWayBack: true })),
  ]
  for (const [index, go] of [...ways, ways[0]!].entries()) {
    const takeBack = await go()
    const { work } = await next(index + 1)
    expect(stands(later)).toBe('implementing running implementation')
    // Marked only now, because the thread's id isn't known before the agent has been asked.
    if (index === 2) led.add(work.threadId)
    await takeBack()
    await expect
      .poll(() => stands(later))
      .toBe(index === 2 ? 'implementing running implementation' : 'planned idle')
  }
  // The task counts as blocked even while its agent keeps working. Only the withdrawal of the
  // agent was left out.
  expect(get(later).facts.blocked).toBe(true)
})

// The second part also depends on `nowhere`, a key that no part has. It is ignored, so the second
// part waits only for the first.
it('creates sub-tasks from an accepted slice plan in order, and reviews the whole task at the end', async () => {
  const task = await split(
    { key: 'a', title: 'First', size: 's' },
    { key: 'b', title: 'Second', size: 's', dependsOn: ['a', 'nowhere'] },
  )
  const children = acceptSlices(task)
  await expect.poll(() => stands(task)).toBe('implementing waitingOnChildren implementation')
  expect(children.map(({ facts }) => facts.blocked)).toEqual([false, true])
  expect((await next(4)).prompt).toContain('Plan of it')
  // Completing the first part unblocks the second, whose agent may have begun by the time of its
  // own move. `cancelRunningStep` covers both.
  for (const child of children) await move(child, 'done', { cancelRunningStep: true })
  await expect.poll(() => stands(task)).toMatch(/^aiReviewing/)
})

// The new plan replaces two open parts. `First` was begun, so it is kept in the backlog with what
// was done on it, while the untouched `Second` is deleted. That gives one created, one deleted and
// one shelved task.
it("doesn't go on with a begun part of a plan that another one has replaced", async () => {
  const task = await split({ key: 'a', title: 'First' }, { key: 'b', title: 'Second' })
  const [first] = acceptSlices(task)
  await next(4)
  await move(task, 'todo', { cancelRunningStep: true })
  const splitter = await next(5)
  splitter.use('propose_task_slices', { slices: [{ key: 'c', title: 'Other way' }] })
  splitter.end()
  ;(await next(6)).end({ plan: 'Plan of it' })
  await expect.poll(() => stands(task)).toBe('todo idle planning proposalPending')
  acceptSlices(task)
  expect((await next(7)).work.title).toContain('Other way')
  expect(stands(first)).toBe('backlog idle')
  // Accepting the first plan is an event of the same kind, so only the last one is taken.
  const [resolved] = run('get_task', { taskId: task.id })!
    .timeline.flatMap(({ event }) => (event?.kind === 'slicePlanResolved' ? event : []))
    .slice(-1)
  expect(resolved).toMatchObject({ created: 1, deleted: 1, shelved: [first.number] })
})

it('reports a spent budget, and continues the task once the budget is raised', async () => {
  const told: unknown[] = []
  backend.onEvent('task:notification', news => void told.push(news))
  refusal = new Error(BUDGET_SPENT)
  const task = add('Notes')
  await expect.poll(() => stands(task)).toBe('todo error planning')
  expect(told).toMatchObject([{ body: BUDGET_SPENT, isUnstarted: true }])
  // Must come before `continuePaid`, or the new attempt would be refused as well. The refused
  // prompt was never counted, so `next` still waits for the first.
  refusal = undefined
  service.continuePaid()
  await next()
  expect(stands(task)).toBe('todo running planning')
})

// `earlierText` says who has the outdated text. It is null before an agent has got its prompt,
// `work` once the text changes under a running agent, `plan` when that agent has written its plan
// from the old text, and null again after the plan is edited.
it('tells that agents and plans have the earlier text of a task that was reworded', async () => {
  set({ reviewPlans: false })
  const task = add('Button')
  const reword = (body: string) => run('update_task', { taskId: task.id, patch: { body } })
  const earlier = () => get(task).workflow.earlierText ?? null
  reword('red')
  expect(earlier()).toBe(null)
  const planner = await next()
  reword('blue')
  expect(earlier()).toBe('work')
  const { timeline } = run('get_task', { taskId: task.id })!
  expect(timeline.at(-1)?.event).toEqual({ kind: 'bodyChanged', from: 'red' })

  planner.use('write_task_plan', { markdown: 'Make it red', workstreams: [] })
  planner.end()
  await expect.poll(() => get(task).plan?.markdown).toBe('Make it red')
  await expect.poll(earlier).toBe('plan')
  run('update_task_plan', { taskId: task.id, markdown: 'Make it blue' })
  expect(earlier()).toBe(null)
})

// One failure with a usage limit holds back the whole queue: the task that met it waits again
// instead of failing, and the one behind it gets the same reason and end time.
it('lets the queue wait until a used-up subscription begins anew, as the agent has told', async () => {
  set({ maxParallel: { planning: 1, implementation: 1, review: 1 } })
  const [first, second] = [add('First'), add('Second')]
  const untilMs = Date.now() + 3 * 60 * 60_000
  ;(await next()).end({ outcome: 'failed', error: toLimitError(untilMs, "You've hit your limit") })
  await expect.poll(() => stands(second)).toBe('todo queued planning usageLimit')
  expect(stands(first)).toBe('todo queued planning usageLimit')
  expect(get(second).workflow.limit).toMatchObject({ untilMs })

  // The clock is set just past the end of the limit. The new task starts nothing itself, as it is
  // in the backlog, but the change makes the service look at its queue again.
  vi.spyOn(Date, 'now').mockReturnValue(untilMs + 1)
  add('Third', 'backlog')
  await next(2)
  // This also lifts the git mock from `beforeEach`, so nothing that needs it may follow in this
  // test.
  vi.restoreAllMocks()
  expect(stands(first)).toBe('todo running planning')
})

// A limit may end earlier than announced. The person's retry goes ahead in spite of it, and only
// the success of that agent shows that the subscription works again. Until then, the second task
// keeps waiting.
it('starts the queue as soon as an agent works again whose subscription was used up', async () => {
  const [first, second] = [add('First'), add('Second')]
  const error = toLimitError(Date.now() + 3 * 60 * 60_000, "You've hit your limit")
  await next(2)
  for (const agent of asked) agent.end({ outcome: 'failed', error })
  await expect.poll(() => stands(first)).toBe('todo queued planning usageLimit')
  run('stop_task_step', { taskId: first.id })
  await expect.poll(() => stands(first)).toBe('todo stopped planning')
  run('retry_task_step', { taskId: first.id })
  const agent = await next(3)
  expect(stands(second)).toBe('todo queued planning usageLimit')
  agent.use('write_task_plan', { markdown: 'Plan', workstreams: [] })
  agent.end()
  await next(4)
  expect(stands(second)).toBe('todo running planning')
})

// Each round takes three prompts: planner, builder and verifier, so 1 to 3 and then 4 to 6. Both
// plans have a single workstream in the same position. If it still counted as finished from the
// first round, the second would go straight to the verifier.
it('carries out all workstreams of a new plan, even if some of the former plan were finished', async () => {
  const task = add('Large', 'todo', 'l')
  for (const [index, title] of ['Former way', 'New way'].entries()) {
    const planner = await next(index * 3 + 1)
    planner.use('write_task_plan', { markdown: 'In parts', workstreams: [{ title }] })
    planner.end()
    await expect.poll(() => stands(task)).toBe('planned idle planning')
    await move(task, 'implementing')
    const builder = await next(index * 3 + 2)
    expect(builder.prompt).toContain(`Your part is “${title}”`)
    builder.end()
    expect((await next(index * 3 + 3)).prompt).toMatch(/^Verify/)
    await move(task, 'todo', { cancelRunningStep: true })
  }
})

it('carries out what the person wants changed in a task with workstreams, and then verifies all of it', async () => {
  const task = add('Large', 'todo', 'l')
  const planner = await next()
  planner.use('write_task_plan', { markdown: 'In parts', workstreams: [{ title: 'One' }] })
  planner.end()
  await expect.poll(() => stands(task)).toBe('planned idle planning')
  await move(task, 'implementing')
  ;(await next(2)).end()
  ;(await next(3)).end({ answer: '{"passed":true}' })
  // After the passed check, two more prompts follow, 4 and 5. Neither is answered, so the move
  // below has to cancel them.
  await next(5)
  run('add_task_comment', { taskId: task.id, body: 'Use euros', attachments: [] })
  await move(task, 'implementing', { cancelRunningStep: true })
  const builder = await next(6)
  // The agent gets the task as a whole with the comment, not a workstream, since those are all
  // finished. `[^]*` also matches line breaks.
  expect(builder.prompt).toMatch(/^Implement task[^]*Use euros/)
  builder.end()
  expect((await next(7)).prompt).toMatch(/^Verify/)
})

it('leaves out workstreams that the person has removed from the plan, also while agents work on it', async () => {
  const task = add('Prices', 'todo', 'l')
  const planner = await next()
  const workstreams = ['New table', 'Drop the old table', 'Docs'].map(title => ({ title }))
  planner.use('write_task_plan', { markdown: 'Move the prices', workstreams })
  planner.end()
  await expect.poll(() => stands(task)).toBe('planned idle planning')
  await move(task, 'implementing')
  const builder = await next(2)
  // Takes the second of three entries out of the plan's text, which leaves the numbers 1 and 3.
  // The agent for the first one is still working. `Docs` must come next although its position has
  // changed, and then the check.
  const edited = planText(get(task).plan).replace('2. Drop the old table\n', '')
  run('update_task_plan', { taskId: task.id, markdown: edited })
  builder.end()
  const writer = await next(3)
  expect(writer.prompt).toContain('Your part is “Docs”')
  writer.end()
  expect((await next(4)).prompt).toMatch(/^Verify/)
})

// The person wrote this plan, and the task isn't of a size that is divided among agents. The
// section about workstreams must stay in the prompt, or the one agent would never learn of it.
it('gives the whole plan to an agent that works alone', async () => {
  const task = add('Notes', 'planned')
  run('update_task_plan', { taskId: task.id, markdown: 'Short ones\n\n## Workstreams\n\n1. Sign them' })
  await move(task, 'implementing')
  expect((await next()).prompt).toContain('Short ones\n\n## Workstreams\n\n1. Sign them')
})

it('completes a part automatically only if its review asks for no changes', async () => {
  // Allows no automatic round of fixes, so requested changes go to the person at once.
  set({ maxReviewIterations: 0 })
  const task = await split({ key: 'a', title: 'First' }, { key: 'b', title: 'Second', dependsOn: ['a'] })
  const [first] = acceptSlices(task)
  ;(await next(4)).end()
  const findings = [{ body: 'Sign them.' }]
  const reviewer = await next(5)
  reviewer.use('report_task_review', { verdict: 'changesRequested', findings })
  reviewer.end()
  await expect.poll(() => stands(first)).toBe('humanReview idle')

  // The person asks for the fixes themselves, which is possible in spite of the limit. The
  // approval afterwards completes the part without them, whereas a task without a parent would
  // stop at `humanReview`.
  run('request_task_fixes', { taskId: first.id, findings })
  ;(await next(6)).end()
  ;(await next(7)).end({ answer: '{"verdict":"approve"}' })
  await expect.poll(() => stands(first)).toBe('done idle')
})

// Both parts work in the project's folder, so one waits for the other even without a dependency.
// When the whole task leaves for the backlog, its parts keep their statuses and only stop, so that
// on its return `First` goes on and `Second` waits again.
it('stops all agents of a split task when it moves to the backlog, and continues when it returns', async () => {
  const task = await split({ key: 'a', title: 'First' }, { key: 'b', title: 'Second' })
  const [first, second] = acceptSlices(task)
  await next(4)
  await expect.poll(() => stands(second)).toBe('planned queued implementation capacity')

  // The stopped part has left half-finished files in the shared folder, so no other part may start there.
  await Promise.resolve(run('stop_task_step', { taskId: first.id }))
  await expect.poll(() => stands(second)).toBe('planned idle')
  // The stopped part now counts as a blocker, though the plan had named no dependency.
  expect(get(second).facts.openBlockerIds).toEqual([first.id])
  run('retry_task_step', { taskId: first.id })
  await next(5)

  await expect(move(task, 'backlog')).rejects.toThrow(/^stepRunning:/)
  await move(task, 'backlog', { cancelRunningStep: true })
  await expect.poll(() => [first, second].map(stands)).toEqual(['implementing idle', 'planned idle'])
  await move(task, 'implementing')
  expect((await next(6)).work.title).toContain('First')
  // Six prompts mean that only `First` was started again.
  expect(asked).toHaveLength(6)
})

// Both moves are sent without waiting in between. The second says that it starts from `backlog`,
// which is true only after the first has stopped the agent and moved the task.
it('makes a move after the previous one, which may wait for an agent to end', async () => {
  const task = add('Notes')
  await next()
  const moves = [
    move(task, 'backlog', { from: 'todo', cancelRunningStep: true }),
    move(task, 'humanReview', { from: 'backlog' }),
  ]
  await Promise.all(moves)
  expect(get(task).status).toBe('humanReview')
})

it("gives a new slice plan's agent the person's corrections of the rejected one", async () => {
  const task = await split({ key: 'a', title: 'Write the notes' }, { key: 'b', title: 'Check' })
  run('reject_task_slice_proposal', {
    proposalId: get(task).workflow.pendingProposalId!,
    comment: 'A third one.',
    edits: [{ key: 'a', title: 'Write the shipping rule', size: 's', plan: 'In three lines' }],
  })
  const { prompt } = await next(4)
  // The second text is the corrected list of parts. `Check` wasn't edited and had no size, and it
  // appears with `s`.
  for (const words of ['A third one.', '1. Write the shipping rule (s)\n2. Check (s)', 'In three lines'])
    expect(prompt).toContain(words)
})

it('lists the tasks that agents would begin after a change, without making it', () => {
  set({ stepModes: { planning: 'human', implementation: 'ai', review: 'ai' } })
  const whole = add('Whole', 'backlog')
  const [first, later, loose] = ['first', 'later', 'loose'].map(title => add(title, 'backlog')) as [
    Task,
    Task,
    Task,
  ]
  run('set_task_parent', { taskId: first.id, parentId: whole.id })
  run('set_task_relations', { taskId: later.id, blockerIds: [first.id], parentId: null })
  run('update_task', { taskId: whole.id, patch: { size: 'xl' } })
  // Neither move starts an agent: `Whole` waits for its sub-task, and `later` for its blocker.
  for (const task of [whole, later])
    void run('move_task', { taskId: task.id, status: 'implementing', beforeTaskId: null, afterTaskId: null })
  const starts = (task: Task, change: CommandPayload<'find_task_starts'>['change']) =>
    run('find_task_starts', { taskId: task.id, change }).map(({ number, when }) => `${number} ${when}`)
  expect(starts(loose, { status: 'todo' })).toEqual([])
  expect(starts(loose, { status: 'implementing' })).toEqual(['4 now'])
  // Completing `first` sets off two tasks: number 1, whose only sub-task is finished, and number
  // 3, which is no longer blocked. Deleting it, as in the next case, starts only number 3.
  expect(starts(first, { status: 'done' })).toEqual(['1 now', '3 now'])
  expect(starts(first, { isDeleted: true })).toEqual(['3 now'])
  expect(starts(later, { blockerIds: [loose.id] })).toEqual([])
  expect(starts(later, { blockerIds: [] })).toEqual(['3 now'])
  expect(() => starts(first, { parentId: 'nothing' })).toThrow('no longer exists')
  // Asking about parents and blockers above has left both as they were.
  expect([first, later].map(task => [get(task).parentId, get(task).blockedBy])).toEqual([
    [whole.id, []],
    [null, [first.id]],
  ])
  expect(asked).toEqual([])
})

// Two parts begin almost together, but `TaskPlaces` makes the worktree for their topmost open
// parent and shares the pending creation. It is therefore made once and stored at `Whole`, while
// the parts find it through their parent.
it('uses one worktree for all sub-tasks, linked to their parent', async () => {
  set({
    autoCreateEnv: true,
    maxConcurrentAgents: 4,
    maxParallel: { planning: 4, implementation: 1, review: 1 },
  })
  // A true answer is needed for `hasCommit`, because without commits no worktree is made.
  vi.spyOn(gitClient, 'run').mockResolvedValue(true as never)
  const path = join(folder, 'tree')
  mkdirSync(path)
  const create = vi.spyOn(LinkedWorktrees.prototype, 'create').mockResolvedValue({ path } as never)
  // With no worktree listed, the project's folder within it can't be looked up, and agents work in
  // the worktree's own path.
  vi.spyOn(LinkedWorktrees.prototype, 'list').mockResolvedValue([])
  const whole = add('Whole', 'backlog')
  const parts = ['one', 'two'].map(title => {
    const part = add(title, 'backlog')
    return run('set_task_parent', { taskId: part.id, parentId: whole.id })
  })
  for (const part of parts) await move(part, 'todo')
  await next(2)
  expect(create).toHaveBeenCalledOnce()
  expect([whole, ...parts].map(task => get(task).envId)).toEqual([`wt:${path}`, null, null])

  // A task without a parent works in its own worktree from the first step on.
  await move(add('Alone', 'backlog'), 'todo')
  await next(3)
  expect(asked.map(({ work }) => work.cwd)).toEqual([path, path, path])

  // Undoing the move removes the worktree, unless it contains work.
  const own = join(folder, 'own')
  create.mockResolvedValue({ path: own } as never)
  vi.spyOn(LinkedWorktrees.prototype, 'isOurs').mockResolvedValue(true)
  const remove = vi.spyOn(LinkedWorktrees.prototype, 'remove')
  // The worktree goes only if nothing holds it: not a person who writes in the agent's thread, and
  // not uncommitted work. The thread is archived in the same case and kept in the others.
  const cases = [
    { kept: null, isLed: false, isGone: true },
    { kept: null, isLed: true, isGone: false },
    { kept: 'it holds uncommitted changes', isLed: false, isGone: false },
  ]
  for (const [index, { isGone, isLed, kept }] of cases.entries()) {
    mkdirSync(own, { recursive: true })
    // The folder really has to vanish, since `TaskPlaces.leave` takes a worktree from a task only
    // if it finds that worktree lost.
    remove.mockImplementation(() => {
      if (!kept) rmSync(own, { recursive: true })
      return Promise.resolve({ kept, worktrees: [] })
    })
    const hasty = add('Hasty', 'backlog')
    await move(hasty, 'todo')
    // The three tasks before have used prompts 1 to 3, so these rounds get 4, 5 and 6.
    const { threadId } = (await next(4 + index)).work
    expect(get(hasty).envId).toBe(`wt:${own}`)
    if (isLed) led.add(threadId)
    await move(hasty, 'backlog', { cancelRunningStep: true, isWayBack: true })
    expect([stands(hasty), get(hasty).envId === null, archived.has(threadId)]).toEqual([
      'backlog idle',
      isGone,
      isGone,
    ])
  }
})

it('lets a custom automation carry out a step, like the built-in workflow that it was copied from', async () => {
  const cell = { projectId, step: 'review', size: 'm' } as const
  // Looks the handler up anew on each call, so it shows which workflow is responsible at that
  // moment.
  const handler = () =>
    run('list_task_workflow_automations', { projectId }).find(
      ({ size, step }) => size === cell.size && step === cell.step,
    )!
  const { builtinAutomationId, handlerId } = handler()
  expect(handlerId).toBe(builtinAutomationId)
  const { automation } = run('customize_task_workflow', cell)
  expect(handler().handlerId).toBe(automation.id)
  // Customizing again returns the existing copy instead of making a second one.
  expect(run('customize_task_workflow', cell).automation.id).toBe(automation.id)

  const task = add('Notes', 'aiReviewing')
  const reviewer = await next()
  expect(reviewer.prompt).toMatch(/^Review task #1: Notes\n/)
  expect(reviewer.work).toMatchObject({
    readOnly: true,
    link: { kind: 'task', taskId: task.id, step: 'review' },
  })
  // The id of the task's run is also that of the automation's execution, so one can be followed
  // from the other.
  const { runId } = get(task).workflow
  expect(run('get_automation_debug_run', { executionId: runId! })).toMatchObject({
    automationId: automation.id,
    status: 'running',
  })
  reviewer.use('report_task_review', { verdict: 'changesRequested', findings: [{ body: 'Sign them.' }] })
  reviewer.end()
  const fixer = await next(2)
  expect(fixer.prompt).toContain('Sign them.')

  // The steps of a built-in workflow can be read like the runs of an automation.
  const fixing = run('get_automation_debug_run', { executionId: get(task).workflow.runId! })
  expect(fixing?.steps).toMatchObject([{ label: 'Fix', status: 'running' }])
  fixer.end()
  ;(await next(3)).end({ outcome: 'failed', error: 'Overloaded' })
  await expect.poll(() => stands(task)).toBe('aiReviewing error review')
  expect(get(task).workflow.error).toContain('Overloaded')

  run('reset_task_workflow', cell)
  // The reset applies to later runs. The retry below is carried out by the built-in workflow
  // again.
  expect(handler().handlerId).toBe(builtinAutomationId)
  run('retry_task_step', { taskId: task.id })
  await next(4)
  // Cancelling the execution also stops the task's step, as if the person had stopped it there.
  run('cancel_automation_execution', { executionId: get(task).workflow.runId! })
  await expect.poll(() => stands(task)).toBe('aiReviewing stopped review')
})

// A part that has been begun takes the worktree over as its own when its parent no longer provides
// it, because its work is in there. A part that hasn't been begun gets nothing. When the parent
// provides the same worktree again, the part gives up its own entry.
it('passes a worktree on to the remaining sub-tasks when its task is completed or deleted', async () => {
  set({ autoCreateEnv: true, maxParallel: { planning: 4, implementation: 4, review: 4 } })
  const envId = `wt:${folder}`
  const [whole, part, later, last] = ['Whole', 'Part', 'Later', 'Last'].map(title =>
    add(title, 'backlog'),
  ) as [Task, Task, Task, Task]
  run('set_task_env', { taskId: whole.id, envId })
  for (const { id: taskId } of [part, later, last]) run('set_task_parent', { taskId, parentId: whole.id })
  const envs = () => [part, later].map(task => get(task).envId)
  await move(part, 'implementing')
  const { end, work } = await next()
  expect(work.cwd).toBe(folder)

  const { batchId } = run('delete_task', { taskId: whole.id, deleteChildren: false })
  expect(envs()).toEqual([envId, null])
  run('restore_task_batch', { batchId })
  expect(get(part)).toMatchObject({ envId: null, parentId: whole.id })
  // Each pair separates a part from the worktree of the whole and then undoes that. They are, in
  // order: the whole is completed, `Part` is detached, `Later` is detached, and the whole gets
  // another worktree.
  const away: [() => unknown, () => unknown][] = [
    [() => move(whole, 'done'), () => move(whole, 'backlog')],
    ...[part, later].map(({ id: taskId }): [() => unknown, () => unknown] => [
      () => run('set_task_parent', { taskId, parentId: null }),
      () => run('set_task_parent', { taskId, parentId: whole.id }),
    ]),
    [
      () => run('set_task_env', { taskId: whole.id, envId: 'wt:/other' }),
      () => run('set_task_env', { taskId: whole.id, envId }),
    ],
  ]
  for (const [index, [leave, comeBack]] of away.entries()) {
    await leave()
    // Detaching `Later`, at index 2, doesn't concern `Part`, which still has its parent. In the
    // other cases, `Part` keeps the worktree itself. `Later` has not been begun, so it never gets
    // one here.
    expect(envs()).toEqual([index === 2 ? null : envId, null])
    await comeBack()
    expect(envs()).toEqual([null, null])
  }

  await move(whole, 'done')
  end()
  await move(later, 'todo')
  // By now the first agent has ended, and its work is being reviewed too, so this is the third
  // prompt. Beginning on `Later` makes it take the worktree over as well.
  expect((await next(3)).work.cwd).toBe(folder)
  expect(envs()).toEqual([envId, envId])

  // A completed task gets no new worktree.
  const own = join(folder, 'own')
  mkdirSync(own)
  vi.spyOn(gitClient, 'run').mockResolvedValue(true as never)
  vi.spyOn(LinkedWorktrees.prototype, 'list').mockResolvedValue([])
  vi.spyOn(LinkedWorktrees.prototype, 'create').mockResolvedValue({ path: own } as never)
  // With no worktree left at the completed parent, `Last` has to get a new one. It becomes the
  // owner itself, because only open parents count.
  run('set_task_env', { taskId: whole.id, envId: null })
  await move(last, 'todo')
  expect((await next(4)).work.cwd).toBe(own)
  expect([whole, last].map(task => get(task).envId)).toEqual([null, `wt:${own}`])
})

// Each case ends the whole task in its own way and returns the function that undoes it. The
// completion runs without its follow-up actions, so nothing is merged by it.
it.each<[string, (whole: Task) => Promise<() => unknown>]>([
  [
    'deleted',
    async ({ id: taskId }) => {
      const { batchId } = run('delete_task', { taskId, deleteChildren: false })
      return () => run('restore_task_batch', { batchId })
    },
  ],
  [
    'completed',
    async whole => {
      await Promise.resolve(run('complete_task', { taskId: whole.id, runPostCompletion: false }))
      return () => move(whole, 'implementing')
    },
  ],
])('leaves the parts of a split task to the person to merge once that is %s', async (_, end) => {
  const whole = await split(
    { key: 'a', title: 'First', size: 's' },
    { key: 'b', title: 'Second', size: 's', dependsOn: ['a'] },
  )
  const envId = `wt:${folder}`
  run('set_task_env', { taskId: whole.id, envId })
  const [first, second] = acceptSlices(whole)
  const builder = await next(4)

  // Ends the whole task and takes that back at once. `First` must be an ordinary part again,
  // without a worktree of its own.
  await (
    await end(whole)
  )()
  expect(get(first)).toMatchObject({ envId: null, parentId: whole.id, facts: { isPart: true } })

  await end(whole)
  builder.end()
  const reviewer = await next(5)
  expect(reviewer.work.cwd).toBe(folder)
  reviewer.use('report_task_review', { verdict: 'approve', findings: [] })
  reviewer.end()
  // An approved part would normally be completed by itself. Without its whole, nobody would merge
  // it later, so it waits for the person and keeps the worktree.
  await expect.poll(() => stands(first)).toBe('humanReview idle')
  expect(get(first).envId).toBe(envId)
  // No agent begins on the next part unless the person wants that.
  await move(first, 'done')
  await expect.poll(() => stands(second)).toBe('planned idle planning')
})

// The middle task is completed, but the search for a worktree goes on past it to the open task
// above.
it('keeps a worktree with the open ancestor, unless the person chooses another for a sub-task', async () => {
  vi.spyOn(LinkedWorktrees.prototype, 'list').mockResolvedValue([])
  const [whole, middle, part] = ['Whole', 'Middle', 'Part'].map(title => add(title, 'backlog')) as [
    Task,
    Task,
    Task,
  ]
  run('set_task_env', { taskId: whole.id, envId: `wt:${folder}` })
  run('set_task_parent', { taskId: middle.id, parentId: whole.id })
  run('set_task_parent', { taskId: part.id, parentId: middle.id })
  await move(middle, 'done')
  await move(part, 'implementing')
  expect((await next()).work.cwd).toBe(folder)
  // The sub-task doesn't get the worktree as its own. It would otherwise merge the unfinished work of its parents.
  expect(get(part).envId).toBeNull()
  run('set_task_env', { taskId: part.id, envId: 'wt:/other' })
  expect(get(part).envId).toBe('wt:/other')
})

// Decides which task inherits when the top one lets go of the worktree. If the middle task was
// begun, it takes the worktree, and the part below finds it there. If it wasn't, the part takes it
// itself.
it.each([true, false])(
  "nested sub-tasks follow a change of the top task's worktree, with the middle task begun: %s",
  async isBegun => {
    vi.spyOn(LinkedWorktrees.prototype, 'list').mockResolvedValue([])
    set({ maxParallel: { planning: 4, implementation: 4, review: 4 } })
    // Tasks are checked in the order in which they were created.
    const [part, middle, whole] = ['Part', 'Middle', 'Whole'].map(title => add(title, 'backlog')) as [
      Task,
      Task,
      Task,
    ]
    const envId = `wt:${folder}`
    const setParent = (task: Task, parentId: string | null) =>
      run('set_task_parent', { taskId: task.id, parentId })
    run('set_task_env', { taskId: whole.id, envId })
    setParent(middle, whole.id)
    setParent(part, middle.id)
    if (isBegun) {
      await move(middle, 'implementing')
      await next()
      // The agent is stopped, but the task still counts as begun, which is what this case needs.
      await Promise.resolve(run('stop_task_step', { taskId: middle.id }))
    }
    await move(part, 'implementing')
    await next(isBegun ? 2 : 1)
    const envs = () => [middle, part].map(task => get(task).envId)
    // In the order middle, part: exactly one of them holds the worktree, never both.
    const kept = isBegun ? [envId, null] : [null, envId]

    run('set_task_env', { taskId: whole.id, envId: 'wt:/other' })
    expect(envs()).toEqual(kept)
    run('set_task_env', { taskId: whole.id, envId })
    expect(envs()).toEqual([null, null])
    // Detaching the middle task from the top one must have the same result as giving the top one
    // another worktree.
    setParent(middle, null)
    expect(envs()).toEqual(kept)
    setParent(middle, whole.id)
    expect(envs()).toEqual([null, null])
  },
)
