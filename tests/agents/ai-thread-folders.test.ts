/*
 * Checks in which folder an AI thread works when its worktree or project is created, merged,
 * deleted, renamed, copied or replaced. The tests call backend commands with `invoke` and send
 * prompts through a `ThreadClient`; they then compare the `cwd` and `error` that the thread
 * reports with the files on disk and the output of real git commands. Prompts such as `edit
 * NOTES.md kept` make the agent append a line to a file in its working folder, so the place of
 * that file shows where the agent really ran. Order matters throughout: a test waits for `idle`
 * before it damages a folder, unless the overlap is what it tests.
 */
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import { quoteWord } from '@system/shells.ts'
import { toRealPath } from '@system/places.ts'
import { backend, folder, project, restart } from '../support/agent-project.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

/**
 * Runs in the project unless the arguments begin with `-C` and another folder. The identity is
 * given per call, so commits work without any git configuration. A git command that fails throws
 * and ends the test.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], {
    cwd: project,
    encoding: 'utf8',
  })

/** Returns the worktree's name from its folder, which also has that of the project and letters of its own. */
const nameOf = (path: string) =>
  basename(path)
    .replace(`${basename(project)}-`, '')
    .slice(0, -5)

test('a selected worktree is created with the first prompt, and created again if it was deleted', async () => {
  git('init', '-q')
  git('commit', '-qm', 'first', '--allow-empty')
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  await backend.invoke('move_ai_session_thread', { ...place, threadId })
  // A thread that is stopped meanwhile is free at once, and the next prompt uses the worktree.
  const [goOn, made] = [join(folder, 'go-on'), join(folder, 'made')]
  // Git waits for this hook when it checks out a new worktree, so creation hangs until `go-on`
  // exists. Every finished checkout then adds one line break to `made`, which makes the file a
  // counter.
  const hook = `#!/bin/sh\nuntil [ -e ${quoteWord(goOn)} ]; do sleep 0.05; done\necho >> ${quoteWord(made)}\n`
  // Git ignores a hook that isn't executable, hence the mode.
  writeFileSync(join(project, '.git/hooks/post-checkout'), hook, { mode: 0o755 })
  await thread.send('say early')
  // The stop has to arrive while the worktree is still being made, so the test first waits until
  // the prompt was taken.
  await thread.until(({ status }) => status === 'submitted')
  await backend.invoke('stop_ai_session_thread', { threadId })
  // Turn 0 is the prompt and turn 1 its answer. That `made` is still missing proves that the stop
  // didn't wait for the blocked checkout.
  expect([(await thread.idle()).turns[1]!.stopped, existsSync(made)]).toEqual([true, false])
  // Releases the hook. A single line break in `made` later shows that the second prompt took over
  // the worktree begun for the first one instead of making another.
  writeFileSync(goOn, '')
  await thread.send('picture')
  const { cwd, turns } = await thread.idle()
  // The worktree is called by the first prompt.
  expect([nameOf(cwd), existsSync(cwd), readFileSync(made, 'utf8')]).toEqual(['say-early', true, '\n'])
  // Turns 2 and 3 belong to the second prompt. The image is expected as a path only, without its
  // data in the view.
  expect(turns[3]!.items).toMatchObject([
    { call: { images: [{ path: expect.any(String), dataBase64: null }] } },
  ])
  // A thread that is already in a worktree gets another one if the person selects a new one.
  const beside = await ThreadClient.open(backend, { ...place, cwd })
  await backend.invoke('move_ai_session_thread', { ...place, threadId: beside.threadId })
  await beside.send('say there')
  const { cwd: other } = await beside.idle()
  expect([other === cwd, other === project, existsSync(other)]).toEqual([false, false, true])
  // Only the folder goes; git still has the worktree registered.
  rmSync(cwd, { recursive: true })
  // Counts the patches that name this folder as `cwd`. The path is the same before and after the
  // restoration, so comparing views couldn't show whether a patch was sent, but a growing count
  // does.
  const countTold = () =>
    backend.events.filter(
      ({ event, payload }) =>
        event === 'ai-session-view:patch' && JSON.stringify(payload).includes(`"cwd":"${cwd}"`),
    ).length
  const toldBefore = countTold()
  await thread.send('say again')
  const again = await thread.idle()
  expect([again.error, textOfTurn(again), again.cwd, existsSync(cwd)]).toEqual([null, 'again', cwd, true])
  // A page that had found the folder missing is notified.
  expect(countTold()).toBeGreaterThan(toldBefore)
})

test('a prompt that is sent while its thread moves to another folder runs there', async () => {
  const other = join(folder, 'other')
  mkdirSync(other)
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  // A copy from before the move, so it still names the old folder when it is broadcast below.
  const before = { ...thread.follow() }
  const place = { cwd: other, projectRootPath: project, target: 'local' } as const
  // The agent is still starting in the old folder.
  const started = backend.invoke('start_ai_session_runtime', { threadId })
  // Neither this call nor the start above is awaited yet, so the start, the move, the broadcast
  // and the prompt overlap. Awaiting them here would remove the race that is tested.
  const chosen = backend.invoke('move_ai_session_thread', { ...place, threadId })
  // Another window may send outdated prompt settings.
  await backend.invoke('broadcast_ai_prompt_state', { payload: before })
  await thread.send('edit NOTES.md moved')
  // Lets a failure of either call fail the test.
  await Promise.all([started, chosen])
  const { cwd, error } = await thread.idle()
  expect([error, cwd]).toEqual([null, other])
  expect(readFileSync(join(other, 'NOTES.md'), 'utf8')).toBe('moved\n')
})

test('after a merge a thread continues with its work, whatever branch the project has checked out', async () => {
  git('init', '-q', '-b', 'main')
  // The merge is committed by the backend's own git process, which doesn't get the identity that
  // the `git` helper passes to its calls.
  git('config', 'user.name', 'T')
  git('config', 'user.email', 't@t')
  git('commit', '-qm', 'first', '--allow-empty')
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  await backend.invoke('move_ai_session_thread', { ...place, threadId })
  await thread.send('edit NOTES.md kept')
  const { cwd: worktreePath } = await thread.idle()
  // `prices` starts at the first commit and stays there while the merge goes to `main`, so the
  // project's checked out branch lacks the notes.
  git('switch', '-qc', 'prices')
  await backend.invoke('merge_git_worktree', {
    projectCwd: project,
    worktreePath,
    targetBranch: 'main',
    message: 'Take the notes',
    autoStageAll: true,
    keepWorktree: false,
  })
  expect(existsSync(worktreePath)).toBe(false)
  await thread.send('say on')
  const { cwd } = await thread.idle()
  // The notes are only on `main` by now. A worktree started from `prices` would have no such file,
  // and the read would throw.
  expect(readFileSync(join(cwd, 'NOTES.md'), 'utf8')).toBe('kept\n')
})

test('a thread follows its worktree', async () => {
  git('init', '-q')
  git('commit', '-qm', 'first', '--allow-empty')
  await backend.invoke('add_project', { path: project })
  const [{ id: projectId }] = (await backend.invoke('get_app_state', null)).data.projects as [Project]
  const draft = { title: 'Hours', body: '', status: 'backlog', size: null, parentId: null, attachments: [] }
  const task = await backend.invoke('create_task', { projectId, draft })
  const { worktree } = await backend.invoke('create_task_env', { taskId: task.id })
  const thread = await ThreadClient.open(backend, { cwd: worktree.folder, permissionMode: 'fullAccess' })
  const { threadId } = thread
  // Sends an edit, checks that it succeeded in the folder the thread reports, and returns that
  // folder. Each later step of this test changes something on disk and then calls this to see
  // where the thread went.
  const write = async (words: string) => {
    await thread.send(`edit NOTES.md ${words}`)
    const { cwd, error, projectRootPath } = await thread.idle()
    expect([error, readFileSync(join(cwd, 'NOTES.md'), 'utf8')]).toEqual([
      null,
      expect.stringContaining(words),
    ])
    return { cwd, projectRootPath }
  }
  expect(await write('one')).toEqual({ cwd: worktree.path, projectRootPath: project })

  // A worktree that was removed by hand is restored with its commits.
  const removals = [
    () => rmSync(worktree.path, { recursive: true }),
    () => git('worktree', 'remove', worktree.path),
  ]
  for (const removeByHand of removals) {
    // The work must be committed first: `git worktree remove` refuses a folder with changes, and
    // deleting the folder by hand would lose them. The two removals also differ in that only the
    // first leaves the worktree registered in git.
    git('-C', worktree.path, 'add', '.')
    git('-C', worktree.path, 'commit', '-qm', 'work')
    removeByHand()
    expect((await write('more')).cwd).toBe(worktree.path)
  }
  // `one` and the first `more` were each committed before a removal, the last `more` was written
  // after the second. A worktree restored without its commits would lack the earlier lines.
  expect(readFileSync(join(worktree.path, 'NOTES.md'), 'utf8')).toBe('one\nmore\nmore\n')

  const remove = (worktreePath: string) =>
    backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath })
  // Unlike the removals by hand, this one goes through the backend, and the thread gets a worktree
  // of its own afterwards, listed with its `threadId`.
  await remove(worktree.path)
  const own = (await write('three')).cwd
  expect(await backend.invoke('list_git_worktrees', { cwd: project })).toMatchObject([
    { path: own, threadId },
  ])

  // Threads of a task work in the task's worktree.
  await backend.invoke('link_ai_thread_to_task', { taskId: task.id, threadId })
  // The thread has just been linked to the task, so after losing its own worktree it must move to
  // the one that `resolve_task_env` reports.
  await remove(own)
  const ofTask = (await write('four')).cwd
  expect(await backend.invoke('resolve_task_env', { taskId: task.id })).toEqual({ cwd: ofTask })

  // The paths are compared as exact strings, so the parent folder is resolved first; a temporary
  // folder can be reached through a symbolic link.
  const moved = join(toRealPath(folder), 'moved')
  renameSync(project, moved)
  await backend.invoke('relocate_project', { projectId, path: moved })
  await thread.until(({ projectRootPath }) => projectRootPath === moved)
  expect(await write('five')).toEqual({ cwd: ofTask, projectRootPath: moved })
  // The `git` helper can't be used here, even with `-C`, because it starts in `project`, which was
  // renamed. That git answers at all shows that the worktree is connected to the repository at its
  // new place.
  expect(execFileSync('git', ['status', '--short'], { cwd: ofTask, encoding: 'utf8' })).toBe('?? NOTES.md\n')
})

test('agents, unsent prompts, terminals and dashboards continue in the new folder of a renamed project', async () => {
  const stored = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  await stored.send('edit NOTES.md first')
  await stored.idle()
  // The new backend process knows `stored` only from disk, and nothing opens that thread before
  // the loop at the end. It stands for threads that weren't open during the move.
  await restart('SIGTERM')
  await backend.invoke('add_project', { path: project })
  const [{ id: projectId }] = (await backend.invoke('get_app_state', null)).data.projects as [Project]
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const unsent = await ThreadClient.open(backend, { cwd: project })
  const draft = { text: 'half a thought', attachments: [], document: null }
  await backend.invoke('update_ai_session_composer', { threadId: unsent.threadId, ...draft })
  const binding = createProjectShellBinding({ id: projectId, name: 'project', path: project })
  const pane = createBoundLeaf(binding)
  const paneId = pane.id
  await backend.invoke('ensure_terminal_pane', { request: { paneId, binding } })
  const fields = { name: 'Day', icon: '', attachedProjectId: null, activeEnvByProject: null }
  await backend.invoke('upsert_dashboard', { ...fields, dashboardId: null, root: pane })
  await thread.send('edit NOTES.md second')
  await thread.idle()
  // Keeps a turn running, so that the rename hits an agent in the middle of its work.
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')

  const moved = join(toRealPath(folder), 'moved')
  renameSync(project, moved)
  const { dashboards, moves } = await backend.invoke('relocate_project', { projectId, path: moved })
  expect([moves, dashboards[0]!.root]).toMatchObject([{ [project]: moved }, { binding: { cwd: moved } }])
  expect(await backend.invoke('list_unsent_ai_prompts', { root: moved })).toMatchObject([
    { id: unsent.threadId, text: 'half a thought' },
  ])
  const [terminal] = await backend.invoke('start_terminal_panes', { paneIds: [paneId] })
  expect(terminal).toMatchObject({ cwd: moved, status: 'running' })

  // The interrupted turn ends with an error that gives the reason. The next prompt must clear it
  // and run in the new folder.
  expect((await thread.until(({ status }) => status === 'error')).error).toContain('folder was moved')
  await thread.send('edit NOTES.md here')
  expect(await thread.idle()).toMatchObject({ cwd: moved, error: null })
  // The missing old folder proves that no agent, terminal or late write made it again.
  expect([existsSync(project), readFileSync(join(moved, 'NOTES.md'), 'utf8')]).toEqual([
    false,
    'first\nsecond\nhere\n',
  ])
  // Earlier turns name their files by the new path, also in a thread that wasn't opened since the move.
  for (const { threadId } of [thread, stored]) {
    // The opening quote and the closing slash limit the search to paths that lie in the old
    // folder.
    const client = await ThreadClient.open(backend, { threadId, cwd: moved })
    const { turns } = await client.until(view => !JSON.stringify(view.turns).includes(`"${project}/`))
    expect(JSON.stringify(turns)).toContain(`"${join(moved, 'NOTES.md')}"`)
  }
})

test('threads of a deleted worktree continue together in a new one, even if they are just starting', async () => {
  git('init', '-q')
  git('commit', '-qm', 'first', '--allow-empty')
  const place = { projectRootPath: project, permissionMode: 'fullAccess' }
  const one = await ThreadClient.open(backend, { ...place, cwd: project, target: 'newWorktree' })
  await one.send('say here')
  const { cwd } = await one.idle()
  const other = await ThreadClient.open(backend, { ...place, cwd })
  // Deliberately not awaited, so both prompts arrive during the deletion.
  const deleting = backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath: cwd })
  await Promise.all([one.send('edit A.md'), other.send('edit B.md'), deleting])
  const ends = await Promise.all([one.idle(), other.idle()])
  expect(ends).toMatchObject([
    { cwd, error: null },
    { cwd, error: null },
  ])
  // Both files in one status mean that the threads share the new worktree. Had each made its own,
  // one file would be missing here.
  expect(git('-C', cwd, 'status', '--short')).toBe('?? A.md\n?? B.md\n')
})

// Each row has a label, the git command run after the deletion, the expected worktree and the
// commits it should contain. A free branch is checked out again. Git doesn't check out a branch in
// two places, so if the project has `winter`, the thread gets another branch that targets it. A
// merged branch also has to contain what its target gained since.
test.each([
  ['free', [], { branch: 'winter', targetBranch: 'next' }, 'winter\n'],
  ['checked out in the project', ['switch', '-q', 'winter'], { targetBranch: 'winter' }, 'winter\n'],
  ['merged', ['merge', '-q', 'winter'], { branch: 'winter', targetBranch: 'next' }, 'winter\nlater\n'],
])('a branch that stays when its worktree is deleted has its thread: %s', async (_, meanwhile, made, log) => {
  const commit = (cwd: string, name: string) => git('-C', cwd, 'commit', '-qm', name, '--allow-empty')
  git('init', '-q', '-b', 'next')
  commit(project, 'first')
  const thread = await ThreadClient.open(backend, {
    cwd: project,
    projectRootPath: project,
    target: 'newWorktree',
  })
  await thread.send('say here')
  const { cwd: worktreePath } = await thread.idle()
  git('-C', worktreePath, 'switch', '-qc', 'winter')
  commit(worktreePath, 'winter')
  await backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath })
  // Git without a command exits with an error, which would throw for the first row.
  if (meanwhile.length) git(...meanwhile)
  // `next` had no commit of its own, so the merge only moved it forward to `winter`. This commit
  // puts it one ahead, and `later` in the expected log shows that the thread's branch caught up.
  if (meanwhile[0] === 'merge') commit(project, 'later')
  await thread.send('say go on')
  const { cwd } = await thread.idle()
  const [worktree] = await backend.invoke('list_git_worktrees', { cwd: project })
  expect(worktree).toMatchObject({ path: cwd, ...made })
  // Lists the commit subjects from the oldest on, without the root commit. For the merged row the
  // history is `first`, `winter`, `later`, which leaves `winter\nlater\n`.
  expect(
    git(
      '-C',
      cwd,
      'log',
      '--reverse',
      '--format=%s',
      'HEAD',
      `^${git('rev-list', '--max-parents=0', 'HEAD').trim()}`,
    ),
  ).toBe(log)
})

test.each(['its thread', 'the board'])(
  '%s continues on the branch of a task whose worktree was deleted',
  async who => {
    git('init', '-q', '-b', 'next')
    git('commit', '-qm', 'first', '--allow-empty')
    await backend.invoke('add_project', { path: project })
    const [{ id: projectId }] = (await backend.invoke('get_app_state', null)).data.projects as [Project]
    const draft = { title: 'Hours', body: '', status: 'backlog', size: null, parentId: null, attachments: [] }
    const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
    const { worktree } = await backend.invoke('create_task_env', { taskId })
    const thread = await ThreadClient.open(backend, { cwd: worktree.folder })
    await backend.invoke('link_ai_thread_to_task', { taskId, threadId: thread.threadId })
    // A branch as created for a pull request.
    git('-C', worktree.path, 'switch', '-qc', 'task/hours')
    git('-C', worktree.path, 'commit', '-qm', 'work', '--allow-empty')
    await backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath: worktree.path })
    // The worktree can come back in two ways: the board asks for the task's environment, or the
    // linked thread gets a prompt. Both must end on `task/hours`, and the task must resolve to
    // that same folder.
    let cwd: string
    if (who === 'the board') cwd = (await backend.invoke('create_task_env', { taskId })).worktree.folder
    else {
      await thread.send('say go on')
      cwd = (await thread.idle()).cwd
    }
    expect(await backend.invoke('resolve_task_env', { taskId })).toEqual({ cwd })
    expect(await backend.invoke('list_git_worktrees', { cwd: project })).toMatchObject([
      { path: cwd, branch: 'task/hours', targetBranch: 'next' },
    ])
  },
)

test('a thread never works in another worktree that got the name of its merged one', async () => {
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'T')
  git('config', 'user.email', 't@t')
  git('commit', '-qm', 'first', '--allow-empty')
  const place = { projectRootPath: project, target: 'newWorktree', permissionMode: 'fullAccess' } as const
  // Every thread begins with the same prompt, so all their worktrees compete for one name.
  const begin = async () => {
    const thread = await ThreadClient.open(backend, { ...place, cwd: project })
    await thread.send('edit メモ.md')
    return { thread, worktreePath: (await thread.idle()).cwd }
  }
  const merge = (worktreePath: string) =>
    backend.invoke('merge_git_worktree', {
      projectCwd: project,
      worktreePath,
      targetBranch: 'main',
      message: 'メモ',
      autoStageAll: true,
      keepWorktree: false,
    })
  // The calls run one after the other, so `old` surely gets the plain name and `other` the one
  // with `-2`.
  const [old, other] = [await begin(), await begin()]
  expect([old, other].map(({ worktreePath }) => nameOf(worktreePath))).toEqual([
    'edit-メモmd',
    'edit-メモmd-2',
  ])
  await merge(old.worktreePath)
  // The name is free in git, but the old thread still knows it.
  const next = await begin()
  expect(nameOf(next.worktreePath)).toBe('edit-メモmd-3')

  // Somebody makes a worktree at the old path by hand.
  git('worktree', 'add', '-q', '-b', 'winter', old.worktreePath)
  // The old thread's path exists again, but with somebody else's branch `winter`. The thread must
  // go to a fourth folder and, when prompted a second time, stay there.
  const goOn = async () => {
    await old.thread.send('edit 続き.md')
    return (await old.thread.idle()).cwd
  }
  const own = await goOn()
  expect(nameOf(own)).toBe('edit-メモmd-4')
  // Git would otherwise print the Japanese file name as escaped bytes, and the comparison would
  // fail.
  expect(git('-C', own, '-c', 'core.quotePath=off', 'status', '--short')).toBe('?? 続き.md\n')
  // Nothing was written to the worktree made by hand.
  expect(git('-C', old.worktreePath, 'status', '--short')).toBe('')
  expect(await goOn()).toBe(own)
})

test('a worktree that replaced a deleted one is restored if its folder is removed', async () => {
  git('init', '-q', '-b', 'next')
  git('commit', '-qm', 'first', '--allow-empty')
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, place)
  // Opening a thread with this target creates nothing yet; the first prompt does.
  expect(await backend.invoke('list_git_worktrees', { cwd: project })).toEqual([])
  await thread.send('say here')
  const { cwd: worktreePath } = await thread.idle()
  await backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath })
  git('worktree', 'add', '-q', '-b', 'winter', worktreePath)
  // Git keeps the registration and the branch `winter` when only the folder is removed. The thread
  // is expected back at that path on `winter`, not on a branch of its own.
  rmSync(worktreePath, { recursive: true })
  await thread.send('say go on')
  expect((await thread.idle()).cwd).toBe(worktreePath)
  expect(git('-C', worktreePath, 'branch', '--show-current')).toBe('winter\n')
})

test('a thread goes on with its uncommitted work after the home folder was copied to another computer', async () => {
  // The first home's path is the beginning of the second one's. Code that compares such paths
  // without a separator would take `zoe.miller` for a folder in `zoe`.
  const homes = ['zoe', 'zoe.miller'].map(name => join(toRealPath(folder), name)) as [string, string]
  const [before, now] = homes.map(home => join(home, 'shop')) as [string, string]
  mkdirSync(before, { recursive: true })
  git('init', '-q', before)
  git('-C', before, 'commit', '-qm', 'first', '--allow-empty')
  // The backend's data lies in the home too, so the copy contains the stored thread along with the
  // project.
  const old = await startAgentBackend(join(homes[0], 'data'))
  await old.invoke('add_project', { path: before })
  const [{ id: projectId }] = (await old.invoke('get_app_state', null)).data.projects as [Project]
  const place = { cwd: before, projectRootPath: before, target: 'newWorktree' } as const
  const spec = { ...place, threadId: 'thread', permissionMode: 'fullAccess' }
  const thread = await ThreadClient.open(old, spec)
  await thread.send('edit A.md')
  const { cwd } = await thread.idle()
  // The backend must have ended before the copy, or its files could still change while they are
  // copied.
  await old.end()
  cpSync(homes[0], homes[1], { recursive: true })
  // With the old home gone, any absolute path that still leads there fails instead of quietly
  // working.
  rmSync(homes[0], { recursive: true })

  const next = await startAgentBackend(join(homes[1], 'data'))
  try {
    // The person is asked for their trust only afterwards, because it was given to the folder on the other computer.
    await next.invoke('relocate_project', { projectId, path: now })
    const moved = cwd.replace(...homes)
    const same = await ThreadClient.open(next, { ...spec, cwd: moved, projectRootPath: now })
    await next.invoke('trust_git_repository', { cwd: now })
    await same.send('edit B.md')
    expect(await same.idle()).toMatchObject({ error: null, cwd: moved })
    // `A.md` was never committed and comes from the first home, `B.md` was written after the move.
    // Both in one status show that the copied worktree is in use again.
    expect(git('-C', moved, 'status', '--short')).toBe('?? A.md\n?? B.md\n')
  } finally {
    await next.end()
  }
})

test('a thread gets a new worktree after its project was deleted and cloned again', async () => {
  const begin = () => {
    git('init', '-q')
    git('commit', '-qm', 'first', '--allow-empty')
  }
  begin()
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, { ...place, permissionMode: 'fullAccess' })
  await thread.send('edit A.md')
  const { cwd: before } = await thread.idle()
  // Removing only `.git` and starting again gives a different repository at the same path. The old
  // worktree's folder remains, but the repository it belonged to is gone.
  rmSync(join(project, '.git'), { recursive: true })
  begin()
  await backend.invoke('trust_git_repository', { cwd: project })
  await thread.send('edit B.md')
  const { cwd, error } = await thread.idle()
  // The thread leaves the old folder, and the unsaved `A.md` in it must survive.
  expect([error, cwd === before, existsSync(join(before, 'A.md'))]).toEqual([null, false, true])
  expect(git('-C', cwd, 'status', '--short')).toBe('?? B.md\n')
})

test("no agent writes to a folder that a program has made at a renamed project's old place", async () => {
  git('init', '-q')
  await backend.invoke('add_project', { path: project })
  const [{ id: projectId }] = (await backend.invoke('get_app_state', null)).data.projects as [Project]
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  await thread.send('say hello')
  await thread.idle()
  const moved = join(folder, 'moved')
  renameSync(project, moved)
  // Also creates `project` again, so a check that the path exists would pass although the project
  // has moved.
  mkdirSync(join(project, 'cache'), { recursive: true })
  await thread.send('edit NOTES.md')
  expect((await thread.idle()).error).toBe(
    `The folder ${project} is missing. Locate it, or remove the project.`,
  )
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
  await backend.invoke('relocate_project', { projectId, path: moved })
  await thread.send('edit NOTES.md')
  await thread.idle()
  expect(existsSync(join(moved, 'NOTES.md'))).toBe(true)
})

test("a task is not completed without its work after the project's folder was cloned again", async () => {
  const begin = () => {
    git('init', '-q')
    git('commit', '-qm', 'first', '--allow-empty')
  }
  begin()
  await backend.invoke('add_project', { path: project })
  const [{ id: projectId }] = (await backend.invoke('get_app_state', null)).data.projects as [Project]
  const draft = {
    title: 'Hours',
    body: '',
    status: 'humanReview',
    size: null,
    parentId: null,
    attachments: [],
  }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const { worktree } = await backend.invoke('create_task_env', { taskId })
  const thread = await ThreadClient.open(backend, { cwd: worktree.folder, permissionMode: 'fullAccess' })
  await backend.invoke('link_ai_thread_to_task', { taskId, threadId: thread.threadId })
  await thread.send('edit NOTES.md')
  await thread.idle()
  rmSync(join(project, '.git'), { recursive: true })
  begin()
  await backend.invoke('trust_git_repository', { cwd: project })
  // Used twice: right after the repository was replaced, and again once the thread has a new
  // folder. That folder doesn't contain the task's work, so having it must not lift the refusal.
  const left = { skipped: false, refusal: expect.stringContaining(`${worktree.path} is gone`) }
  expect(await backend.invoke('preview_task_completion', { taskId })).toMatchObject(left)
  await thread.send('say go on')
  expect((await thread.idle()).cwd).not.toBe(worktree.folder)
  expect(await backend.invoke('preview_task_completion', { taskId })).toMatchObject(left)
})

test('on a nearly full disk the first prompt creates its worktree once the person accepts that', async () => {
  git('init', '-q')
  git('commit', '-qm', 'first', '--allow-empty')
  // Limits this high make the check refuse without a disk that is really full.
  const limits = { diskSpaceUi: true, diskSpaceHardPercent: 100, diskSpaceHardCapGb: 1e9 }
  await backend.invoke('save_settings', { settings: limits as unknown as AppSettings })
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, place)
  await thread.send('say here')
  const refused = await thread.idle()
  // The refused prompt leaves the thread in the project and creates no worktree for it.
  expect([refused.cwd, refused.error]).toEqual([project, expect.stringMatching(/^Only .* GB are free/)])
  // The same `threadId` applies the consent to the existing thread. The refused prompt isn't
  // repeated by itself, so the test sends it again.
  const spec = { ...place, agentId: 'scripted', label: 'New thread', threadId: thread.threadId }
  await backend.invoke('ensure_ai_session_view', { spec, allowLowDisk: true })
  await thread.send('say here')
  expect((await thread.until(({ status }) => status === 'ready')).cwd).not.toBe(project)
})
