/*
 * Runs automations of Git, agent, script and loop steps on a real backend and checks how each run
 * ends and what has reached a bare repository that serves as the remote. Before each test, the
 * setup builds the project, the remote and three Make scripts, and puts the scripts' ids into
 * shared variables. A typical test hands its steps to `start`, which chains them behind a manual
 * trigger, fires it and returns the id of the run. If the agent needs permission, `asked` waits
 * for its request and returns its thread, so that the test can answer. `ended` then polls until
 * the run is over, and `published` shows whether a push took place.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { AutomationDebugRun, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import type { AppData } from '@shared/contract/workspace.ts'
import { STOPPED_AT_REMOTE } from '@shared/remote-places.ts'
import { backend, folder, project, restart } from '../support/agent-project.ts'
import { ThreadClient } from '../support/thread-client.ts'

// These automations run in a usual project: a repository with a remote and an uncommitted file of the person.

let projectId: string
/**
 * Steps name a script by the id that the scan gives it, not by its Make target, so these three are
 * set again for each test's new project.
 */
let where: string
let serve: string
let check: string
/**
 * Throws if Git exits with an error. The trim also takes a leading space from the first line, so a
 * status of ` M a` would come out as `M a`; an untracked `?? a` stays whole.
 */
const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-C', cwd, ...args], { encoding: 'utf8' }).trim()
beforeEach(async () => {
  // The bare repository has to exist before the first push below. It lies beside the project, so
  // nothing in it shows up in the project's status.
  git(folder, 'init', '--quiet', '--bare', '--initial-branch=main', 'origin.git')
  git(project, 'init', '--quiet', '--initial-branch=main')
  git(project, 'config', 'user.name', 'Ada')
  git(project, 'config', 'user.email', 'ada@example.com')
  git(project, 'remote', 'add', 'origin', join(folder, 'origin.git'))
  // This file stays uncommitted on purpose: where it turns up later shows whether a run has taken
  // the person's work along. The `check` script finds `thou` in this text and ends with 0.
  writeFileSync(join(project, 'draft.txt'), 'Half a thou')
  // Make turns `$$` into `$`. The result of grep is stored before `touch`, which would otherwise
  // overwrite `$?`, and `began` appears only after grep has read the draft. A test that sees
  // `began` can thus change the draft without changing the result of this check.
  const test = `grep thou draft.txt; found=$$?; touch "${folder}/began"`
  const wait = `until test -e "${folder}/may-end"; do sleep 0.05; done`
  // `where` appends, so several calls leave several lines to compare. `serve` prints `up` and then
  // stays alive for longer than a test needs. `check` holds its finished result back until
  // `may-end` exists.
  writeFileSync(
    join(project, 'Makefile'),
    `where:\n\t@pwd >> where.txt\nserve:\n\t@echo up; sleep 100\ncheck:\n\t@${test}; ${wait}; exit $$found\n`,
  )
  git(project, 'add', 'Makefile')
  git(project, 'commit', '--quiet', '--message=Begin')
  git(project, 'push', '--quiet', '--set-upstream', 'origin', 'main')
  const { projects } = await backend.invoke('add_project', { path: project })
  projectId = projects[0]!.id
  const scanned = (await backend.invoke('scan_project', { projectId })) as AppData
  const { scripts } = scanned.projects[0]!.scriptGroups[0]!
  // A target that the scan has not found makes this throw, so a test can't go on with an undefined
  // id.
  const idOf = (name: string) => scripts.find(({ label }) => label === name)!.id
  ;[where, serve, check] = [idOf('where'), idOf('serve'), idOf('check')]
  await backend.invoke('notify_automation_frontend_ready', null)
})
/**
 * Reads the bare repository itself and not the project's idea of it, so only a push that has
 * arrived counts. The names come sorted, one per line: `Makefile` alone means that nothing was
 * pushed after the setup. A branch that the remote lacks makes Git exit with an error.
 */
const published = (branch = 'main') => git(folder, '-C', 'origin.git', 'ls-tree', '-r', '--name-only', branch)

type Step = readonly [type: AutomationNodeType, data?: object]
/** Creates a graph with the steps in this order. */
function graphOf(trigger: AutomationNode, ...steps: Step[]): AutomationGraph {
  // The trigger is `n0`, so the steps become `n1`, `n2` and so on.
  const nodes = steps.map(([type, data], at) => {
    const node = createAutomationNode(type, { x: 0, y: 0 }, `n${at + 1}`)
    // The step's fields win over the defaults of a new node. The merge is shallow: a nested object
    // such as `customScript` replaces the default one as a whole.
    return { ...node, data: { ...node.data, ...data } }
  })
  // There is one edge for each step, which enters it and shares its id. For the first step,
  // `nodes[-1]` is undefined, so its edge comes from the trigger. For two steps this gives `n0` to
  // `n1` and `n1` to `n2`.
  const edges = nodes.map(({ id: target }, at) => {
    return { id: target, source: nodes[at - 1]?.id ?? trigger.id, target, sourceHandle: null }
  })
  return { nodes: [trigger, ...nodes], edges, viewport: null }
}
/** Starts an automation with the steps in this order. Returns the id of its run. */
async function start(...steps: Step[]): Promise<string> {
  const graph = graphOf(createAutomationNode('manualTrigger', { x: 0, y: 0 }, 'n0'), ...steps)
  const automation = { id: 'a', projectId, name: 'Nightly', enabled: true, graph, updatedAt: '' }
  await backend.invoke('add_automation', { automation })
  await backend.invoke('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'n0', focus: null })
  // Firing is not used as the source of the id here, so the run is looked up. If the automation
  // has run before, this relies on the newest run being first in the list.
  const [run] = await backend.invoke('list_automation_debug_runs', { automationId: 'a', limit: 1 })
  return run!.executionId
}
const read = async (executionId: string) =>
  (await backend.invoke('get_automation_debug_run', { executionId })) as AutomationDebugRun
/**
 * The poll itself gives no value back, so the run is read once more after it. Any status other
 * than `running` ends the wait, so callers have to check which one it is.
 */
async function ended(executionId: string): Promise<AutomationDebugRun> {
  await expect.poll(async () => (await read(executionId)).status).not.toBe('running')
  return await read(executionId)
}
/** Resolves with the thread of a step's agent when the agent requests permission. */
async function asked(executionId: string, at = 0): Promise<ThreadClient> {
  // `at` is the place of the step in the run. Until that step has begun and has put out its
  // session, this gives undefined and the poll below tries again.
  const find = async () =>
    (await read(executionId)).steps[at]?.output?.value as { session?: { threadId: string } }
  await expect.poll(async () => (await find())?.session).toBeTruthy()
  const { threadId } = (await find()).session!
  const thread = await ThreadClient.open(backend, { cwd: project, threadId })
  // The session is known before the agent asks for anything, so the thread has to be watched until
  // a request is pending.
  await thread.until(view => view.pendingPermissions.length > 0)
  return thread
}

const agent = { agentId: 'scripted', prompt: 'edit notes.md' }
/**
 * The first step names no operation and relies on the default of a new node, which is to commit.
 * These two steps end most runs here, so a run that goes on too early shows in the remote.
 */
const publish: Step[] = [
  ['gitOperationAction', { message: 'Notes' }],
  ['gitOperationAction', { operation: 'push' }],
]
test.each<[string, Step[]]>([
  ['Run AI prompt', [['runAiPromptAction', { ...agent, waitForCompletion: true }]]],
  [
    'Wait for AI session',
    [
      ['runAiPromptAction', { ...agent, sessionVariable: 's' }],
      ['waitForAiSessionAction', { sessionVariable: 's' }],
    ],
  ],
  [
    'Continue AI thread',
    [
      ['runAiPromptAction', { ...agent, prompt: 'say hello', sessionVariable: 's', waitForCompletion: true }],
      ['continueAiThreadAction', { sessionVariable: 's', prompt: agent.prompt }],
    ],
  ],
])('“%s” waits for the person’s answer before anything is published', async (_, steps) => {
  const run = await start(...steps, ...publish)
  // The last step before publishing is the one whose agent asks: index 0 for the first case and 1
  // for the others. In the last case, the step at index 0 only says hello and needs no answer.
  const thread = await asked(run, steps.length - 1)
  // Both are read while the request is still open, so a run that did not wait would already differ
  // here.
  expect([(await read(run)).status, published()]).toEqual(['running', 'Makefile'])
  await thread.answer()
  expect(await ended(run)).toMatchObject({ status: 'succeeded' })
  // `draft.txt` is published too: in the project itself, the commit takes up everything that is
  // uncommitted, not just the agent's file.
  expect(published()).toBe('Makefile\ndraft.txt\nnotes.md')
})

// A rejection is sent as `accept` with the option `no`, since it is one of the agent's own
// options. A cancellation chooses none.
test.each([
  ['Reject', { action: 'accept', optionId: 'no' }],
  ['Cancel request', { action: 'cancel' }],
] as const)('after “%s”, a run goes on only when the person says how', async (_, answer) => {
  const run = await start(['runAiPromptAction', { ...agent, waitForCompletion: true }], ...publish)
  const thread = await asked(run)
  const { pendingPermissions } = await thread.until(view => view.pendingPermissions.length > 0)
  const request = { sessionId: thread.threadId, requestId: pendingPermissions[0]!.requestId, answers: {} }
  await backend.invoke('respond_ai_pending_input', { ...request, ...answer })
  // Without this wait, the check below could pass simply because the answer had not taken effect
  // yet.
  await thread.until(({ nextStep }) => nextStep?.blocked === true)
  expect([(await read(run)).status, published()]).toEqual(['running', 'Makefile'])
  // The refused edit alone does not end the step. The person's next message gives the agent a new
  // turn, and the run goes on when that is over.
  await thread.send('say It stays as it is.')
  expect(await ended(run)).toMatchObject({ status: 'succeeded' })
})

test('a run commits and pushes only on its own branch, which only its own steps may change', async () => {
  // `diary` starts at the same commit as `main`, so a checkout changes no files, and a commit made
  // there by mistake would show in its log.
  git(project, 'branch', 'diary')
  const run = await start(['runAiPromptAction', { ...agent, waitForCompletion: true }], ...publish)
  const thread = await asked(run)
  expect((await read(run)).gitFolders).toEqual([project])
  // The switch happens while the agent waits, so the run has already begun on `main` but has not
  // yet committed.
  const diary = { name: 'refs/heads/diary', kind: 'local', limit: 1 }
  await backend.invoke('checkout_git_reference', { cwd: project, ...diary })
  await thread.answer()
  expect((await ended(run)).error).toContain('diary is checked out now. This run works on main.')
  expect([published(), git(project, 'log', '--format=%s', 'diary')]).toEqual(['Makefile', 'Begin'])

  // The project is still on `diary` when this second run starts. Its own shell step creates
  // `release`, so the run may follow to that branch, and the push has to work for a branch without
  // an upstream.
  const command = 'git switch --quiet --create release'
  expect(await ended(await start(['runShellCommandAction', { command }], ...publish))).toMatchObject({
    status: 'succeeded',
  })
  expect(published('release')).toContain('draft.txt')
})

test('an agent that waits for its own build is awaited, while a server that it has started is not', async () => {
  const [prompt, permissionMode] = ['wake edit notes.md', 'fullAccess']
  const run = await start(
    ['runAiPromptAction', { ...agent, prompt, permissionMode, waitForCompletion: true }],
    ...publish,
  )
  const list = async () => (await backend.invoke('list_ai_thread_summaries', null))[0]
  // The agent's turn is over, but its build still runs in the background. Only in this state does
  // the next check tell waiting for the build from waiting for the turn.
  await expect
    .poll(async () => [(await list())?.busy, (await list())?.background.running])
    .toEqual([false, 1])
  expect([(await read(run)).status, published()]).toEqual(['running', 'Makefile'])
  // This file lets the build end, after which the agent wakes up and makes its edit.
  writeFileSync(join(project, 'go'), '')
  expect(await ended(run)).toMatchObject({ status: 'succeeded' })
  expect(published()).toContain('notes.md')

  // The same automation gets a new graph without publishing steps. Its run has to succeed although
  // the server never ends by itself.
  const steps = graphOf(createAutomationNode('manualTrigger', { x: 0, y: 0 }, 'n0'), [
    'runAiPromptAction',
    { ...agent, prompt: 'serve', permissionMode, waitForCompletion: true },
  ])
  await backend.invoke('update_automation_graph', { automationId: 'a', graph: steps })
  await backend.invoke('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'n0', focus: null })
  const [latest] = await backend.invoke('list_automation_debug_runs', { automationId: 'a', limit: 1 })
  expect(await ended(latest!.executionId)).toMatchObject({ status: 'succeeded' })
  // This counts threads with something running, not processes. The first thread's build has ended
  // by now, so the one that is left is the server's.
  const countServers = async () =>
    (await backend.invoke('list_ai_thread_summaries', null)).filter(({ background }) => background.running)
      .length
  await expect.poll(countServers).toBe(1)
  // A backend that is killed would leave the server running.
  await backend.end()
})

/**
 * The scripted agent takes this prompt as a call of the tool, which leaves a question open when
 * its turn ends.
 */
const question = `use suggest_next_step ${JSON.stringify({ ask: 'Which one?', blocked: true })}`
test.each([
  ['during its work', 'edit notes.md', false],
  ['at its end', question, false],
  ['in a thread of the person’s own', 'edit notes.md', true],
])(
  'a run ends if the person archives the thread whose agent asks them something %s',
  async (_, prompt, isOwn) => {
    // Either way, the first step leaves the thread in `s` and the second step continues it, so the
    // step that asks is at index 1 in all three cases.
    const { threadId } = isOwn ? await ThreadClient.open(backend, { cwd: project }) : { threadId: null }
    const run = await start(
      isOwn
        ? ['setVariableAction', { name: 's', value: threadId }]
        : [
            'runAiPromptAction',
            { ...agent, prompt: 'say hello', sessionVariable: 's', waitForCompletion: true },
          ],
      ['continueAiThreadAction', { sessionVariable: 's', prompt }],
      ...publish,
    )
    const list = async () => (await backend.invoke('list_ai_thread_summaries', null))[0]
    await expect.poll(async () => (await list())?.pending.length).toBe(1)
    // A permission request interrupts the agent's work, so the thread is busy. The question comes
    // with the end of a turn, so the thread is idle although something is pending.
    await expect.poll(async () => (await list())?.busy).toBe(prompt !== question)
    await backend.invoke('set_ai_session_archived', { threadId: (await list())!.threadId, archived: true })
    // `toMatchObject` compares the length of arrays, so two entries also prove that neither
    // publishing step has begun.
    expect(await ended(run)).toMatchObject({ status: 'canceled', steps: [{}, { status: 'canceled' }] })
    expect([await list(), published()]).toMatchObject([{ archived: true, busy: false }, 'Makefile'])
  },
)
test('nothing is published while an agent works for which the run doesn’t wait', async () => {
  // `agent` doesn't set `waitForCompletion`, and nobody answers its request. It is thus still at
  // work when the run gets to the commit.
  const run = await ended(await start(['runAiPromptAction', agent], ...publish))
  expect([run.status, run.error, published()]).toEqual([
    'failed',
    expect.stringContaining('Switch on “Wait for completion”'),
    'Makefile',
  ])
})

/**
 * With full access the agent edits without asking, so these runs reach their end without an
 * answer.
 */
const free = { ...agent, permissionMode: 'fullAccess', waitForCompletion: true }
test('steps after an agent in a new worktree work there, and leave the person’s files alone', async () => {
  // `{{ all }}` is replaced by what the step before has read into the variable `all`.
  const path = (name: string) => ({ path: name, mode: 'overwrite', content: '{{ all }}' })
  const run = await ended(
    await start(
      ['runAiPromptAction', { ...free, target: 'newWorktree' }],
      ['runScriptAction', { scriptId: where }],
      [
        'runScriptAction',
        { targetKind: 'customScript', customScript: { command: 'pwd >> where.txt', cwd: project } },
      ],
      ['runShellCommandAction', { command: 'pwd >> where.txt' }],
      ['readFileAction', { path: 'where.txt', outputVariable: 'all' }],
      ['writeFileAction', path('copy.txt')],
      ['runAiPromptAction', { ...free, prompt: 'edit more.md' }],
      ...publish,
    ),
  )
  // The error comes first, so that a failed run shows its reason in the test's output.
  expect([run.error, run.status]).toEqual([undefined, 'succeeded'])
  const [branch] = git(
    folder,
    '-C',
    'origin.git',
    'branch',
    '--format=%(refname:short)',
    '--list',
    'velmora/*',
  ).split('\n')
  // `draft.txt` is missing here because a new worktree holds only committed files. `more.md` shows
  // that the second agent, which names no target, has followed into the worktree.
  expect(published(branch)).toBe('Makefile\ncopy.txt\nmore.md\nnotes.md\nwhere.txt')
  // Three steps have each appended their folder to `where.txt`, and `copy.txt` holds the same
  // three lines. A set of size 1 means that all three folders are the same.
  expect(new Set(git(folder, '-C', 'origin.git', 'show', `${branch}:copy.txt`).split('\n')).size).toBe(1)
  expect([published(), git(project, 'status', '--short')]).toEqual(['Makefile', '?? draft.txt'])
})

test.each<[string, (worktree: string) => Step[]]>([
  ['in a directory', cwd => [['runAiPromptAction', { ...free, target: 'path', cwd }]]],
  [
    'in a continued thread',
    cwd => [
      ['runAiPromptAction', { ...free, prompt: 'say hello', target: 'path', cwd, sessionVariable: 's' }],
      ['gitOperationAction', { operation: 'fetch' }],
      ['continueAiThreadAction', { sessionVariable: 's', prompt: agent.prompt }],
    ],
  ],
])('steps after an agent %s publish its work, and not the person’s', async (_, steps) => {
  // The test makes this worktree itself, outside the project and on a branch of its own, so the
  // steps have to find it through the agent's folder or thread.
  const worktree = join(folder, 'beside')
  git(project, 'worktree', 'add', '--quiet', '-b', 'beside', worktree)
  const run = await ended(await start(...steps(worktree), ['gitOperationAction', { message: 'Notes' }]))
  expect([run.error, run.status]).toEqual([undefined, 'succeeded'])
  // With an empty format, Git prints only the names of the files in the last commit.
  expect(git(worktree, 'show', '--name-only', '--format=')).toBe('notes.md')
  expect(git(project, 'status', '--short')).toBe('?? draft.txt')
})

test('nothing is published after a loop whose agents worked in worktrees of their own', async () => {
  const trigger = createAutomationNode('manualTrigger', { x: 0, y: 0 }, 'n0')
  const graph = graphOf(
    trigger,
    ['forEachAction', { items: '[1, 2]' }],
    ['runAiPromptAction', { ...free, prompt: 'edit {{ item }}.md', target: 'newWorktree' }],
    ...publish,
  )
  // `graphOf` makes a plain chain, which is bent into a loop here. The edge into `n2` becomes the
  // loop's body, and the edge into `n3` now leaves the loop at `n1` when it is done, instead of
  // leaving the agent.
  const [, into, out] = graph.edges
  Object.assign(into!, { sourceHandle: 'each' })
  Object.assign(out!, { source: 'n1', sourceHandle: 'done' })
  await backend.invoke('add_automation', {
    automation: { id: 'a', projectId, name: 'Nightly', enabled: true, graph, updatedAt: '' },
  })
  await backend.invoke('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'n0', focus: null })
  const [run] = await backend.invoke('list_automation_debug_runs', { automationId: 'a', limit: 1 })
  // The two passes edit `1.md` and `2.md` in two worktrees, so after the loop there is no single
  // folder that a commit could mean.
  expect((await ended(run!.executionId)).error).toContain('Put this step into the loop.')
  expect([published(), git(project, 'status', '--short')]).toEqual(['Makefile', '?? draft.txt'])
})

test('an automation that a thread or task in a worktree has triggered works in that worktree', async () => {
  // The path is absolute, so the file is found wherever the command runs. It also appends, so a
  // second run would add a line and the comparison below would notice it.
  const command = `pwd >> "${join(folder, 'places')}"`
  const event = createAutomationNode('aiThreadTrigger', { x: 0, y: 0 }, 'n0')
  const graph = graphOf(event, ['runShellCommandAction', { command }])
  const automation = { id: 'a', projectId, name: 'Watch', enabled: true, graph, updatedAt: '' }
  await backend.invoke('add_automation', { automation })
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, place)
  await thread.send('say hello')
  const { cwd } = await thread.idle()
  const places = () =>
    existsSync(join(folder, 'places')) ? readFileSync(join(folder, 'places'), 'utf8') : ''
  await expect.poll(places).toBe(`${cwd}\n`)

  // Each key names an automation and the file that it writes. The path of that file is relative,
  // so the place where it appears is the folder in which the command has run.
  const changes = { begun: { to: 'implementing' }, moved: { from: 'implementing' }, done: { to: 'done' } }
  for (const [id, change] of Object.entries(changes)) {
    const moved = createAutomationNode('taskStatusTrigger', { x: 0, y: 0 }, 'n0')
    Object.assign(moved.data, change)
    const taskGraph = graphOf(moved, ['runShellCommandAction', { command: `pwd > ${id}.txt` }])
    const other = { id, projectId, name: 'Test', enabled: true, graph: taskGraph, updatedAt: '' }
    await backend.invoke('add_automation', { automation: other })
  }
  const step = { projectId, step: 'implementation', size: 'm' } as const
  const { automation: own } = await backend.invoke('customize_task_workflow', step)
  // The workflow keeps its own trigger, and only the steps behind it are replaced.
  const trigger = own.graph.nodes.find(({ type }) => type === 'taskWorkflowTrigger')!
  const steps: Step[] = [['runScriptAction', { scriptId: where }], ['completeTaskStepAction']]
  await backend.invoke('update_automation_graph', { automationId: own.id, graph: graphOf(trigger, ...steps) })
  const draft = {
    title: 'Test it',
    body: '',
    status: 'backlog',
    size: 'm',
    parentId: null,
    attachments: [],
  }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const move = (status: string) => {
    const to = { status, beforeTaskId: null, afterTaskId: null }
    return backend.invoke('move_task', { taskId, ...to, cancelRunningStep: true })
  }
  await move('implementing')
  // The task has no environment until its worktree is there. Its id is then `wt:` followed by the
  // path of the worktree.
  const findFolder = async () =>
    (await backend.invoke('get_task', { taskId }))!.task.envId?.replace('wt:', '')
  await expect.poll(findFolder).toBeTruthy()
  const worktree = (await findFolder())!
  // The order follows the task: its start writes `begun.txt`, its workflow writes `where.txt`, and
  // completing that step moves it out of `implementing`, which writes `moved.txt`. Only then is it
  // moved to `done` by hand.
  for (const name of ['begun.txt', 'where.txt', 'moved.txt', 'done.txt']) {
    // This merges nothing into the project, so the task's work is still in the worktree.
    if (name === 'done.txt') await move('done')
    await expect.poll(() => existsSync(join(worktree, name))).toBe(true)
    expect(existsSync(join(project, name))).toBe(false)
  }
})

test.each([
  ['commit', 'pre-commit'],
  ['push', 'pre-push'],
])('a run that is stopped during a %s publishes nothing afterwards', async (operation, hook) => {
  const began = join(folder, 'began')
  const file = join(project, '.git/hooks', hook)
  // `exec` replaces the shell by `sleep` under the same process id, so the id in `began` is that
  // of the process that has to end. If it survived, the hook would succeed after five seconds and
  // Git would go on.
  writeFileSync(file, `#!/bin/sh\necho $$ > "${began}"\nexec sleep 5\n`, { mode: 0o755 })
  const run = await start(...publish)
  // The shell creates the file before it writes the id, so the test waits for content and not just
  // for the file.
  const readId = () => (existsSync(began) ? readFileSync(began, 'utf8').trim() : '')
  await expect.poll(readId).not.toBe('')
  await backend.invoke('cancel_automation_execution', { executionId: run })
  const { status, steps } = await ended(run)
  // A stop during the commit leaves one canceled step and no commit. A stop during the push comes
  // after the commit, which stays in the project.
  const isCommitted = operation === 'push'
  expect([status, steps.map(step => step.status)]).toEqual([
    'canceled',
    isCommitted ? ['succeeded', 'canceled'] : ['canceled'],
  ])
  expect(steps.at(-1)!.error).toBe(`It was stopped.${isCommitted ? ` ${STOPPED_AT_REMOTE}` : ''}`)
  await expect.poll(() => existsSync(`/proc/${readId()}`)).toBe(false)
  expect([published(), git(project, 'log', '--format=%s')]).toEqual([
    'Makefile',
    isCommitted ? 'Notes\nBegin' : 'Begin',
  ])
})

test('“Stop run” ends only the run’s own commit, even while that still waits for the person’s', async () => {
  const [began, mayEnd] = [join(folder, 'began'), join(folder, 'may-end')]
  const hook = `#!/bin/sh\ntouch "${began}"\nwhile ! test -e "${mayEnd}"; do sleep 0.05; done\n`
  writeFileSync(join(project, '.git/hooks/pre-commit'), hook, { mode: 0o755 })
  writeFileSync(join(project, 'mine.txt'), '')
  git(project, 'add', 'mine.txt')
  const own = { cwd: project, message: 'Mine', noVerify: false, autoStageAll: false }
  // This is not awaited yet: the hook holds the commit until `may-end` exists, so waiting here
  // would never end.
  const committed = backend.invoke('commit_git_changes', own)
  await expect.poll(() => existsSync(began)).toBe(true)
  const run = await start(...publish)
  // The person's commit has already created `began`, so only the step's status can tell that the
  // run has reached its own commit.
  await expect.poll(async () => (await read(run)).steps[0]?.status).toBe('running')
  await backend.invoke('cancel_automation_execution', { executionId: run })
  expect(await ended(run)).toMatchObject({ status: 'canceled', steps: [{ status: 'canceled' }] })
  writeFileSync(mayEnd, '')
  await committed
  // The person's commit contains just the staged file. The run's commit would have been called
  // `Notes` and would have taken `draft.txt` along.
  expect([git(project, 'log', '--format=%s'), git(project, 'status', '--short')]).toEqual([
    'Mine\nBegin',
    '?? draft.txt',
  ])
})

test('“Commit” leaves the person’s files alone while they are in the middle of a rebase', async () => {
  git(project, 'commit', '--quiet', '--allow-empty', '--message=More')
  // The editor turns the first `pick` into `edit`, so the rebase stops after `More` with no branch
  // checked out. `--keep-empty` keeps that commit, which changes no files.
  git(
    project,
    '-c',
    'sequence.editor=sed -i.old 1s/pick/edit/',
    'rebase',
    '--interactive',
    '--keep-empty',
    'HEAD~1',
  )
  const run = await ended(await start(['gitOperationAction', { message: 'Notes' }]))
  expect([run.status, run.error]).toEqual(['failed', expect.stringContaining('no branch is checked out')])
  expect([git(project, 'log', '--format=%s'), git(project, 'status', '--short')]).toEqual([
    'More\nBegin',
    '?? draft.txt',
  ])
})

test('“Commit” and “Push” back up everything each day, whatever was done by hand or failed before', async () => {
  const backUp = async () => (await ended(await start(...publish))).status
  writeFileSync(join(project, 'staged.txt'), '')
  git(project, 'add', 'staged.txt')
  // Renaming a remote also changes the upstream of `main`, so the push has to follow the branch's
  // settings and can't count on the name `origin`.
  git(project, 'remote', 'rename', 'origin', 'away')
  git(project, 'remote', 'set-url', 'away', join(folder, 'gone'))
  expect(await backUp()).toBe('failed')
  // The failed run has still committed everything. The next one thus finds nothing to commit, has
  // to go on nevertheless, and pushes the commit of the first.
  expect(git(project, 'status', '--short')).toBe('')
  git(project, 'remote', 'set-url', 'away', join(folder, 'origin.git'))
  expect(await backUp()).toBe('succeeded')
  expect(published()).toBe('Makefile\ndraft.txt\nstaged.txt')
})

test("a server still runs after “Restart script”, and doesn't fail the run if the person stops it", async () => {
  // `serve` doesn't end by itself, so this step has to succeed once the script has been started
  // again. The name `restart` hides the imported function within this test.
  const restart = await ended(await start(['restartScriptAction', { scriptId: serve }]))
  const statusOf = async () =>
    (await backend.invoke('list_pane_statuses', null)).find(({ key }) => key === `script:${serve}`)
      ?.displayStatus
  expect([restart.error, restart.status, await statusOf()]).toEqual([undefined, 'succeeded', 'running'])

  const run = await start(['runScriptAction', { scriptId: serve }])
  await expect.poll(async () => (await read(run)).steps[0]?.runtimeTarget).toBeTruthy()
  const log = async () => (await backend.invoke('read_terminal_log', { key: `script:${serve}` })).seedBase64
  // Make itself may miss a Ctrl+C that comes before its command has begun.
  await expect.poll(async () => Buffer.from(await log(), 'base64').toString()).toContain('up')
  // This pane is bound to the same script as the run's step, so stopping it stops the very server
  // that the run waits for.
  const request = { paneId: 'mine', binding: { kind: 'script', scriptId: serve } } as const
  await backend.invoke('ensure_terminal_pane', { request })
  await backend.invoke('stop_terminal_panes', { paneIds: ['mine'] })
  expect(await ended(run)).toMatchObject({ status: 'canceled', steps: [{ error: 'It was stopped.' }] })
  expect(await backend.invoke('list_automation_notifications', null)).toEqual([])
})

test('tests that the person started before a change are run again before anything is published', async () => {
  const [began, mayEnd] = [join(folder, 'began'), join(folder, 'may-end')]
  const request = { paneId: 'mine', binding: { kind: 'script', scriptId: check } } as const
  await backend.invoke('ensure_terminal_pane', { request })
  await backend.invoke('start_terminal_panes', { paneIds: ['mine'] })
  await expect.poll(() => existsSync(began)).toBe(true)
  // The person's check has already found `thou` and will end with 0. The draft no longer contains
  // it, so that result is out of date before the run begins.
  writeFileSync(join(project, 'draft.txt'), 'Half')
  const run = await start(['runScriptAction', { scriptId: check }], ...publish)
  await expect.poll(async () => (await read(run)).steps[0]?.runtimeTarget).toBeTruthy()
  writeFileSync(mayEnd, '')
  // The old check ends with 0, but a new one finds no `thou` in `Half`. Its recipe exits with 1,
  // which Make reports as 2.
  expect((await ended(run)).error).toContain('exit code 2')
  expect(published()).toBe('Makefile')
})

test.each<[string, Step[], string[]]>([
  ['nothing that is reported', [], []],
  ['an interruption if steps were to follow', publish, ['“Nightly” was interrupted']],
])('the end of a server with Orvo, after “Run script” by hand, is %s', async (_, steps, told) => {
  const run = await start(['runScriptAction', { scriptId: serve }], ...steps)
  // The run's script has to have its terminal before the backend is ended, or there would be no
  // server to interrupt.
  await expect.poll(async () => (await read(run)).steps[0]?.runtimeTarget).toBeTruthy()
  await restart('SIGTERM')
  await backend.invoke('notify_automation_frontend_ready', null)
  expect((await read(run)).status).toBe('canceled')
  const notifications = await backend.invoke('list_automation_notifications', null)
  expect(notifications.map(({ title }) => title)).toEqual(told)
})
