import { KnownError } from '@shared/errors.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import type { Toast } from '@/platform/toast-queue.ts'
import type { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'
import { fix, openCommand, openShop, worktree } from './shop-with-worktree.ts'

const told: Partial<Toast>[] = []
vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  const add = (toast: Partial<Toast>) => told.push(toast)
  return { useToastQueue: () => ({ toasts: ref([]), add, remove() {} }) }
})

let backend: FakeBackend
let store: Velmora
let worktrees: GitLinkedWorktree[]
beforeEach(async () => {
  worktrees = [worktree('/trees/fix')]
  ;({ backend, store } = await openShop(() => worktrees))
})

const project = () => store.state.data.projects[0]!
const panes = () => listLayoutPanes(store.activeTab.value!.root).map(({ binding }) => binding)
const place = () => panes().map(binding => binding && 'cwd' in binding && binding.cwd)

test("a list that was requested before a worktree was created doesn't remove it", async () => {
  const release = backend.hold('list_git_worktrees')
  const reading = store.refreshProjectEnvs(project().id)
  backend.answers.create_git_worktree = () => worktree('/trees/new')
  const tabId = await openCommand(store)
  const envId = await store.createEnvWorktree(project().id, 'new')
  store.setActiveEnv(tabId, project().id, envId!)
  release()
  await reading
  expect(place()).toEqual(['/trees/new/web'])
})

test("a list that was requested before a task got its worktree doesn't remove the worktree", async () => {
  const { noteTaskWorktree } = await import('../tasks/task-commands.ts')
  const release = backend.hold('list_git_worktrees')
  const reading = store.refreshProjectEnvs(project().id)
  await expect.poll(() => backend.countCalls('list_git_worktrees')).toBe(2)
  worktrees = [...worktrees, worktree('/trees/task')]
  const envId = worktreeEnvId('/trees/task')
  noteTaskWorktree(store.state, store, { id: 't', projectId: project().id, envId } as Task)
  await expect.poll(() => backend.countCalls('list_git_worktrees')).toBe(3)
  release()
  await reading
  expect(store.getProjectEnvs(project().id).map(({ id }) => id)).toContain(envId)
})

test('a worktree with unmerged work is deleted only after a confirmation', async () => {
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const asked: string[] = []
  let answer = false
  const mustBeAnswered: (boolean | undefined)[] = []
  setConfirmationPresenter(async ({ title, needsAnswer }) => {
    asked.push(title)
    mustBeAnswered.push(needsAnswer)
    return answer
  })
  backend.answers.get_git_worktree_delete_confirmation = () => {
    throw new Error('Nobody knows.')
  }
  backend.answers.delete_git_worktree = () => ({ repoSnapshot: null, worktrees: [] })
  expect(await store.deleteGitWorktree(project().id, '/trees/fix')).toBe(false)
  expect([asked.length, backend.countCalls('delete_git_worktree')]).toEqual([1, 0])
  answer = true
  expect(await store.deleteGitWorktree(project().id, '/trees/fix')).toBe(true)
  expect(store.getProjectEnvs(project().id).map(({ id }) => id)).toEqual(['local'])

  backend.answers.get_git_worktree_delete_confirmation = () => null
  await store.deleteGitWorktree(project().id, '/trees/other')
  expect(asked.length).toBe(2)
  // With a name, as from a menu, the deletion always asks.
  answer = false
  expect(await store.deleteGitWorktree(project().id, '/trees/other', 'other')).toBe(false)
  expect(asked.length).toBe(3)
  // Without a name, the deletion follows a merge. The question comes unexpectedly, so it needs an explicit answer.
  expect(mustBeAnswered).toEqual([true, true, false])
  // Somebody changes the worktree while the question is open, so it is asked again.
  setConfirmationPresenter(({ title }) => {
    asked.push(title)
    backend.answers.get_git_worktree_delete_confirmation = () => ({ title: 'Lose plan.md?', description: '' })
    return Promise.resolve(asked.length < 5)
  })
  expect(await store.deleteGitWorktree(project().id, '/trees/other', 'other')).toBe(false)
  expect(asked.slice(3)).toEqual(['Delete environment', 'Lose plan.md?'])
})

test('deleting an environment asks at once, and can be confirmed once the possible loss is known', async () => {
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  backend.answers.get_git_worktree_delete_confirmation = () => ({
    title: 'Lose plan.md?',
    description: 'Yes?',
  })
  const release = backend.hold('get_git_worktree_delete_confirmation')
  const seen: unknown[] = []
  setConfirmationPresenter(async (options, current) => {
    seen.push(options.isPending)
    release()
    await expect.poll(() => current!()!.isPending).toBeFalsy()
    seen.push(current!()!.title)
    return false
  })
  expect(await store.deleteGitWorktree(project().id, '/trees/fix', 'fix')).toBe(false)
  expect(seen).toEqual([true, 'Lose plan.md?'])
})

test('a read of changed files survives a fetch, but not a change by our own command', async () => {
  const { id } = project()
  let files = ['one']
  const answer = () => ({ staged: [], unstaged: files.map(path => ({ path })), summary: {} })
  const snapshot = backend.answers.get_git_repo_snapshot!
  Object.assign(backend.answers, {
    get_git_worktree: answer,
    fetch_git_repository: snapshot,
    stage_git_path: answer,
  })
  const shown = () => store.getGitWorktree(id)?.unstaged.map(({ path }) => path)
  let release = backend.hold('get_git_worktree')
  const read = store.refreshGitWorktree(id)
  await store.fetchGitProject(id)
  release()
  await read
  expect(shown()).toEqual(['one'])

  release = backend.hold('get_git_worktree')
  const old = store.refreshGitWorktree(id)
  await new Promise(setImmediate)
  files = ['two']
  await store.stageGitPath(id, 'one')
  release()
  await old
  expect(shown()).toEqual(['two'])
})

test("a worktree that is ready late doesn't switch the tab if the person has moved on", async () => {
  const tabId = await openCommand(store)
  const made = worktree('/trees/made')
  backend.answers.create_git_worktree = () => made
  const release = backend.hold('create_git_worktree')
  const entered = store.enterNewEnv(tabId, project().id, () => store.createEnvWorktree(project().id, ''))
  store.setActiveEnv(tabId, project().id, fix)
  release()
  expect(await entered).toBe(worktreeEnvId(made.path))
  expect(store.getActiveEnvId(tabId, project().id)).toBe(fix)
})

test('a new worktree keeps threads with messages open, and offers a new thread there', async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const binding = createAiBinding('claude', '/shop', 'AI', 'first', { projectRootPath: '/shop' })
  const opened = store.openPane({ binding, placement: { mode: 'newTab' }, callerThreadId: 'first' })
  const { tabId } = (await opened)!
  store.state.aiSessions[aiThreadSessionKey('first')] = { turns: [{}], queuedPrompts: [] } as never
  backend.answers.create_git_worktree = () => worktree('/trees/made')
  await store.enterNewEnv(tabId, project().id, () => store.createEnvWorktree(project().id, ''))
  expect(panes()).toMatchObject([{ threadId: 'first' }])
  const goThere = told.at(-1)!.actions![0]!.onClick as () => void
  goThere()
  expect(panes()).toMatchObject([{ cwd: '/trees/made', threadTabs: ['first', expect.any(String)] }])
})

test('running terminals stay visible when a worktree is created, and a notice leads to it', async () => {
  const tabId = await openCommand(store)
  const { binding, id } = listLayoutPanes(store.activeTab.value!.root)[0]!
  const key = getBindingRuntimeKey(binding, id)!
  const running = {
    key,
    sessionKind: 'script',
    status: 'running',
    exitCode: null,
    lastExitSuccess: null,
  } as const
  store.state.scriptRuntime[key] = { ...running, ownerPaneId: id }
  backend.answers.create_git_worktree = () => worktrees.push(worktree('/trees/made')) && worktrees.at(-1)
  const make = () => store.enterNewEnv(tabId, project().id, () => store.createEnvWorktree(project().id, ''))
  await make()
  expect([place(), store.getActiveEnvId(tabId, project().id)]).toEqual([['/shop/web'], 'local'])
  const goThere = told.at(-1)!.actions![0]!.onClick as () => void
  goThere()
  await expect.poll(place).toEqual(['/trees/made'])

  delete store.state.scriptRuntime[key]
  store.activateTab(tabId)
  await make()
  expect(place()).toEqual(['/trees/made/web'])
})

test('the draft of a commit message is kept when its worktree is deleted', async () => {
  store.state.git.commitMessageDrafts['id:/shop:/trees/fix'] = 'Half a thought'
  told.length = 0
  await store.refreshProjectEnvs('id:/shop')
  expect(told).toEqual([])
  worktrees = []
  await store.refreshProjectEnvs('id:/shop')
  await store.refreshProjectEnvs('id:/shop')
  expect(told).toEqual([expect.objectContaining({ description: 'Half a thought', duration: 0 })])

  // The first commit message was used by the merge. Only the next one must be kept.
  const { sentCommitMessages } = await import('./sent-commit-messages.ts')
  sentCommitMessages.set('id:/shop:/trees/fix', ['Fix'])
  for (const [draft, kept] of [
    ['Fix', []],
    ['Fix\n\nAnd the door', ['And the door']],
  ] as const) {
    told.length = 0
    store.state.git.commitMessageDrafts['id:/shop:/trees/fix'] = draft
    store.state.git.linkedWorktrees['id:/shop'] = [worktree('/trees/fix')]
    await store.refreshProjectEnvs('id:/shop')
    expect(told.map(({ description }) => description)).toEqual(kept)
  }
})

test('a worktree is merged after the queued commands of the target folder', async () => {
  const done: string[] = []
  backend.answers.merge_git_worktree = () => {
    done.push('merge')
    return { worktrees: [], kept: null, repoSnapshot: null }
  }
  const order = (name: string) => () => new Promise(end => setTimeout(() => end(done.push(name)), 5))
  // Imported here, because each test page has its own instance of the modules.
  const { doInTurn } = await import('./orders-in-turn.ts')
  void doInTurn('/shop', order('stage'))
  void doInTurn('/shop', order('commit'))
  await store.mergeGitWorktree('id:/shop', '/trees/fix', 'main', 'Merge fix')
  expect(done).toEqual(['stage', 'commit', 'merge'])
})

test('a late read of a deleted worktree is no error, even if the list still has it', async () => {
  let fault = new KnownError('It is gone.', 'folderGone')
  backend.answers.get_git_worktree = () => Promise.reject(fault)
  await store.refreshGitLinkedWorktree(project().id, '/trees/fix')
  expect(store.state.error).toBe('')
  fault = new KnownError('Git was not found.', 'noProgram')
  await store.refreshGitLinkedWorktree(project().id, '/trees/fix')
  expect(store.state.error).toBe(fault.message)
})
