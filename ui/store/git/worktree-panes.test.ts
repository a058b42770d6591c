/*
 * Checks in which folder the panes of a tab work when its project switches between its own folder,
 * /shop, and linked worktrees such as /trees/fix. A new store is opened before each test, with a
 * fake backend that lists `worktrees`. To add or delete a worktree, a test changes that variable
 * or a backend answer and then refreshes, because the store keeps working with the list it read
 * last. The results are mostly read through `place`, which collects the folders of the active
 * tab's panes.
 */
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { SavedDashboard } from '@shared/contract/workspace.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import { createBoundLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { createAiBinding, createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import type { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'
import { fix, openCommand, openShop, worktree } from './shop-with-worktree.ts'

vi.mock('@/platform/toast-queue.ts', () => ({
  useToastQueue: () => ({ toasts: { value: [] }, add() {}, remove() {} }),
}))

let backend: FakeBackend
let store: Velmora
/**
 * The callback passed to `openShop` returns the value at the time of the call, so assigning a new
 * array here is enough to change the next answer.
 */
let worktrees: GitLinkedWorktree[]
beforeEach(async () => {
  worktrees = [worktree('/trees/fix')]
  ;({ backend, store } = await openShop(() => worktrees))
})

const project = () => store.state.data.projects[0]!
const panes = () => listLayoutPanes(store.activeTab.value!.root).map(({ binding }) => binding)
/**
 * A pane without a binding or a folder leaves a falsy entry instead of being skipped, so the
 * positions match the layout's order.
 */
const place = () => panes().map(binding => binding && 'cwd' in binding && binding.cwd)

test("terminals and new panes of a project follow the tab's environment", async () => {
  const tabId = await openCommand(store)
  // Switching swaps only the root and keeps the subfolder: /shop/web becomes /trees/fix/web.
  store.setActiveEnv(tabId, project().id, fix)
  // The binding is made for the project, not for the worktree. The tab's environment decides where
  // the shell opens, here /trees/fix.
  await store.openPane({ binding: createProjectShellBinding(project()), placement: { mode: 'activeTab' } })
  expect(place()).toEqual(['/trees/fix/web', '/trees/fix'])
  // A command belongs to the project in whose folder it runs. Here that folder is in a worktree.
  expect(store.getTabEnvProjects(tabId)).toEqual([project()])

  store.setActiveEnv(tabId, project().id, 'local')
  expect(place()).toEqual(['/shop/web', '/shop'])
  // One undo takes back the switch for both panes and for the tab's environment.
  await store.undo()
  expect(place()).toEqual(['/trees/fix/web', '/trees/fix'])
  expect(store.getActiveEnvId(tabId, project().id)).toBe(fix)
})

test('a branch that an agent or a terminal has left is no longer shown', async () => {
  await store.refreshProjectEnvs(project().id)
  const shown = () => store.getGitLinkedWorktreeForPath('/trees/fix')?.worktree.branch
  const before = shown()
  // The list and the status both name the new branch, as they would after a checkout in that
  // folder.
  worktrees = [{ ...worktree('/trees/fix'), branch: 'fix-2' }]
  backend.answers.get_git_status = () => ({ branch: 'fix-2', dirty: false }) as never
  await store.refreshGitLinkedWorktreeSummary(project().id, '/trees/fix')
  expect([before, shown()]).toEqual(['velmora/fix', 'fix-2'])
})

test('an edited command keeps running in its pane, and starts in the folder that was typed', async () => {
  const tabId = await openCommand(store)
  store.setActiveEnv(tabId, project().id, fix)
  const paneId = store.activePaneId.value!
  const before = store.getPaneBinding(paneId)!
  // Changes only the given fields of the draft. The rest keeps what is already there, so the draft
  // must be opened for editing or creating first.
  const write = async (draft: object) => {
    Object.assign(store.state.customScriptDraft, draft)
    await store.confirmCustomScript()
  }
  store.editCustomScript(paneId)
  await write({ name: 'Build' })
  // Compared with the whole earlier binding, so a rename that also changed the folder or the
  // environment would fail.
  expect(store.getPaneBinding(paneId)).toEqual({ ...before, name: 'Build' })
  store.editCustomScript(paneId)
  await write({ cwd: '/shop/docs' })
  // The three drafts cover the prefilled folder in the worktree, a folder of the project and one
  // outside both. They end up with `fix`, 'local' and no environment.
  for (const draft of [{}, { cwd: '/shop/docs' }, { cwd: '/tmp' }]) {
    store.createCustomScriptInPane(tabId, paneId)
    store.state.customScriptDraft.cwd = '/trees/fix/web'
    await write({ name: 'New', command: 'ls', ...draft })
  }
  const places = panes().map(binding => binding?.kind === 'customScript' && [binding.cwd, binding.envId])
  // The edited pane and three new ones. `arrayContaining` accepts further entries, so the count is
  // checked on its own.
  expect(places).toHaveLength(4)
  expect(places).toEqual(
    expect.arrayContaining([
      ['/shop/docs', 'local'],
      ['/tmp', undefined],
      ['/trees/fix/web', fix],
    ]),
  )
})

test("a dashboard that returns to the project's own folder opens new panes there", async () => {
  const tabId = await openCommand(store)
  store.setActiveEnv(tabId, project().id, fix)
  const { stored, answers } = backend
  // Keeps the stored environments when a save brings null or none. If the switch to 'local' were
  // sent that way, the dashboard would still open in /trees/fix, so it has to be saved as an
  // explicit value.
  answers.upsert_dashboard = ({
    dashboardId,
    ...fields
  }: SavedDashboard & { dashboardId: string | null }) => {
    const known = stored.data.dashboards[0]
    const activeEnvByProject = fields.activeEnvByProject ?? known?.activeEnvByProject ?? null
    const dashboard = { ...known, ...fields, id: dashboardId ?? 'd', activeEnvByProject }
    return { change: (stored.data = { ...stored.data, dashboards: [dashboard] }), dashboard }
  }
  await store.renameTab(tabId, 'Builds')
  store.setActiveEnv(tabId, project().id, 'local')
  await store.closeTab(tabId)
  store.openDashboard('d')
  expect(place()).toEqual(['/shop/web'])
  expect(store.getActiveEnvId(store.activeTab.value!.id, project().id)).toBe('local')
})

test('a tab leaves a deleted worktree, and its terminals follow after a confirmation', async () => {
  const tabId = await openCommand(store)
  store.setActiveEnv(tabId, project().id, fix)
  // A failed read says nothing about which worktrees exist, so the pane must stay where it is.
  backend.answers.list_git_worktrees = () => {
    throw new Error('The disk is away.')
  }
  await store.refreshProjectEnvs(project().id)
  expect(place()).toEqual(['/trees/fix/web'])

  const paneId = store.activePaneId.value!
  const where = () => [place(), store.getPaneEnvLocation(tabId, paneId)!.envId]

  const two = worktree('/trees/two')
  // This read succeeds and no longer lists /trees/fix, which is what makes it count as deleted.
  backend.answers.list_git_worktrees = () => [two]
  // The second round reads the same list again, which must change nothing more.
  for (let reads = 0; reads < 2; reads++) {
    await store.refreshProjectEnvs(project().id)
    expect(store.getActiveEnvId(tabId, project().id)).toBe('local')
    // The terminal stays in the folder that its header names. The tab now uses the project's own folder for new panes.
    expect(where()).toEqual([['/trees/fix/web'], 'local'])
  }
  store.pinPaneEnv(tabId, paneId, worktreeEnvId(two.path))
  expect(where()).toEqual([['/trees/two/web'], worktreeEnvId(two.path)])
  // Undo returns the terminal to the folder of the deleted worktree, as it was before the pin.
  await store.undo()
  expect(where()).toEqual([['/trees/fix/web'], 'local'])
  // The tab already uses 'local'. Choosing it again is the confirmation that makes the terminal
  // leave the deleted folder.
  store.setActiveEnv(tabId, project().id, 'local')
  expect(where()).toEqual([['/shop/web'], 'local'])
  // One release in all, although the list was read twice without the worktree.
  expect(backend.countCalls('release_env_terminal_runtimes')).toBe(1)
  expect(backend.calls).toContainEqual(['release_env_terminal_runtimes', { envId: fix, onlyIfGone: true }])
})

test("a thread pane shows a thread of the tab's environment, and drops threads of deleted worktrees", async () => {
  // This promise never settles, so the test covers only what the store does without a loaded
  // session.
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const binding = createAiBinding('claude', '/shop', 'AI', 'first', { projectRootPath: '/shop' })
  await store.openPane({ binding, placement: { mode: 'newTab' }, callerThreadId: 'first' })
  const tabId = store.activeTab.value!.id
  const shown = () => panes()[0] as AiBinding
  store.setActiveEnv(tabId, project().id, fix)
  const second = shown()
  // The pane gets a new thread for the worktree, but `projectRootPath` still names the project, so
  // both threads belong to it.
  expect(second).toMatchObject({ cwd: '/trees/fix', projectRootPath: '/shop', target: 'local' })
  expect(second.threadTabs).toEqual(['first', second.threadId])

  store.setActiveEnv(tabId, project().id, 'local')
  expect(shown()).toMatchObject({ threadId: 'first', cwd: '/shop' })
  // If a thread of another worktree is shown, the tab uses that worktree, too.
  store.activateAiThreadTab(tabId, store.activePaneId.value!, second.threadId!)
  expect(store.getActiveEnvId(tabId, project().id)).toBe(fix)

  worktrees = []
  // The second thread goes with its worktree. With a single thread left, the pane has no
  // `threadTabs` at all.
  await store.refreshProjectEnvs(project().id)
  expect(shown()).toMatchObject({ threadId: 'first', cwd: '/shop' })
  expect(shown().threadTabs).toBeUndefined()
})

test('the tab follows when the worktree of the active thread is created again', async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const binding = createAiBinding('claude', '/trees/fix', 'AI', 'first', { projectRootPath: '/shop' })
  const { tabId } = (await store.openPane({
    binding,
    placement: { mode: 'newTab' },
    callerThreadId: 'first',
  }))!
  // Simulates a thread with messages.
  store.state.aiSessions[aiThreadSessionKey('first')] = { turns: [{}] } as never
  const there = worktrees
  for (const [now, envId] of [
    [[], 'local'],
    [there, fix],
  ] as const) {
    worktrees = [...now]
    await store.refreshProjectEnvs(project().id)
    // Lets Vue run its queued watchers before the environment is read.
    await nextTick()
    expect(store.getActiveEnvId(tabId, project().id)).toBe(envId)
  }
})

test('switching between agents keeps the commit pane beside them on its checkout', async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const open = (cwd: string, threadId: string, mode: 'newTab' | 'activeTab') =>
    store.openPane({
      binding: createAiBinding('claude', cwd, 'AI', threadId, { projectRootPath: '/shop' }),
      placement: { mode },
      callerThreadId: threadId,
    })
  await open('/shop', 'first', 'newTab')
  const { tabId } = (await open('/trees/fix', 'second', 'activeTab'))!
  await store.newGitCommitPaneInActiveTab()
  await store.newTerminalInActiveTab()
  const shell = () => panes().find(shown => shown?.kind === 'shell')!.cwd
  const threads = () => (panes() as AiBinding[]).map(({ threadId }) => threadId).filter(Boolean)
  const where = () => [panes().find(shown => shown?.kind === 'gitCommit')!.cwd, ...threads()]
  // Switching the tab to another worktree also shows the agent that works there.
  for (const [envId, threadId] of [
    [fix, 'second'],
    ['local', 'first'],
  ] as const) {
    store.setActiveEnv(tabId, project().id, envId)
    expect(store.getPaneBinding(store.activePaneId.value!)).toMatchObject({ threadId })
    // The panes beside the agents stay in /trees/fix even when the tab is switched to 'local'.
    expect([...where(), shell()]).toEqual(['/trees/fix', 'first', 'second', '/trees/fix'])
  }
  // The value must be the same after the focus has moved between the agents, so changing the focus
  // records no step.
  const steps = store.lastStepAt()
  const [one, other] = listLayoutPanes(store.activeTab.value!.root)
  for (const { id } of [one!, other!, one!]) {
    store.focusPane(tabId, id)
    await nextTick()
    expect([...where(), shell()]).toEqual(['/trees/fix', 'first', 'second', '/trees/fix'])
  }
  expect(store.lastStepAt()).toBe(steps)
  store.focusPane(tabId, other!.id)
  await nextTick()
  // Not awaited, so the layout must have changed by the time the call returns.
  void store.closeTabPane(tabId, store.activePaneId.value!)
  expect(where()).toEqual(['/trees/fix', 'first'])
})

test("choosing a thread of a worktree doesn't move the panes beside it, nor what opens from them", async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  await store.openPane({ binding: createProjectShellBinding(project()), placement: { mode: 'newTab' } })
  const [tabId, shell] = [store.state.activeTabId, store.activePaneId.value!]
  const thread = (await store.newAiPaneInActiveTab())!.paneId
  const options = { threadId: 'a', projectRootPath: '/shop' }
  // The AI pane now shows a thread of /trees/fix. The tab's environment follows it, while the
  // shell beside it keeps /shop.
  store.reuseAiPaneForThread(tabId, thread, 'claude', '/trees/fix', 'AI', options)
  expect([place(), store.getActiveEnvId(tabId, project().id)]).toEqual([['/shop', '/trees/fix'], fix])
  store.focusPane(tabId, shell)
  // The shell has the focus, so the new terminal opens in its folder /shop and not in the tab's
  // environment.
  await store.newTerminalInActiveTab()
  store.dropScriptOnTab(tabId, shell, 'right', store.createFreshProjectShellBinding(project(), '/shop'))
  expect(new Set(place())).toEqual(new Set(['/shop', '/shop', '/shop', '/trees/fix']))
  expect(store.getActiveEnvId(tabId, project().id)).toBe(fix)
  // Once the thread is closed, the tab uses the worktree of its terminals again.
  void store.closeTabPane(tabId, thread)
  expect([place(), store.getActiveEnvId(tabId, project().id)]).toEqual([['/shop', '/shop', '/shop'], 'local'])
})

test('a pane that is moved to another tab keeps its folder, and its header shows it', async () => {
  // Added to the same array, so the list is now /trees/fix, then /trees/two. `shift` below removes
  // the first.
  worktrees.push(worktree('/trees/two'))
  await store.refreshProjectEnvs(project().id)
  await store.openPane({ binding: createProjectShellBinding(project()), placement: { mode: 'newTab' } })
  const target = store.state.activeTabId
  store.setActiveEnv(target, project().id, worktreeEnvId('/trees/two'))
  const source = await openCommand(store)
  const command = store.activePaneId.value!
  store.setActiveEnv(source, project().id, fix)
  // The target tab uses /trees/two, yet the moved command keeps `fix` as its environment.
  store.movePaneToTab(source, command, target)
  expect(place()).toEqual(['/trees/two', '/trees/fix/web'])
  expect(store.getPaneEnvLocation(target, command)).toMatchObject({ envId: fix })
  // A pane from elsewhere, such as the inbox, stays in its worktree when a tab takes it over.
  const shown = createBoundLeaf({ kind: 'customScript', command: 'make', cwd: '/trees/fix', envId: fix })
  store.adoptDetachedPane(shown, { targetTabId: target })
  expect(new Set(place())).toEqual(new Set(['/trees/fix', '/trees/fix/web', '/trees/two']))
  expect(store.getPaneEnvLocation(target, shown.id)).toMatchObject({ envId: fix })

  worktrees.shift()
  // Deleting /trees/fix doesn't move its two panes by itself.
  await store.refreshProjectEnvs(project().id)
  expect(new Set(place())).toEqual(new Set(['/trees/fix', '/trees/fix/web', '/trees/two']))
})

test('the changes of a worktree open in a new pane beside those of another checkout', async () => {
  const { openProjectCommitPane } = await import('./open-project-commit-pane.ts')
  const open = async (envId?: string) => {
    await openProjectCommitPane(store, project(), envId)
    return place()[0]
  }
  // The third call shows the tab of the first one again, so three calls leave two tabs.
  expect([await open(), await open(fix), await open()]).toEqual(['/shop', '/trees/fix', '/shop'])
  expect(store.state.tabs).toHaveLength(2)
  await open(fix)
  // After the tab is closed, the previous one must be active, not the tab with the changes of the other folder.
  await store.closeTab(store.state.activeTabId)
  const shell = { binding: createProjectShellBinding(project()), placement: { mode: 'newTab' } } as const
  const { tabId } = (await store.openPane(shell))!
  expect(await open(fix)).toBe('/trees/fix')
  await store.closeTab(store.state.activeTabId)
  expect(store.state.activeTabId).toBe(tabId)
  // After a merge, the worktree's tab is closed, because two tabs would show the same changes.
  await open(fix)
  const before = store.state.tabs.length
  // Shows the changes of /shop first, so the worktree's tab is in the background when it is
  // closed.
  await open()
  worktrees = []
  await store.refreshProjectEnvs(project().id)
  expect([store.state.tabs.length, place()]).toEqual([before - 1, ['/shop']])
})

test('a pane whose worktree is deleted starts a new thread rather than show one of an older deleted folder', async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const open = (cwd: string, threadId: string) =>
    store.openPane({
      binding: createAiBinding('claude', cwd, 'AI', threadId, { projectRootPath: '/shop' }),
      placement: { mode: 'dedicated' },
      reuse: { ai: true },
      callerThreadId: threadId,
      aiProjectCwd: '/shop',
    })
  await open('/trees/old', 'old')
  // The tab of a thread with messages stays, so that they can be read.
  await open('/trees/fix', 'said')
  store.state.aiSessions[aiThreadSessionKey('said')] = { turns: [{}] } as never
  // The tab of a thread that wasn't loaded since the start stays, because it may have an unsent draft.
  await open('/trees/fix', 'unread')
  await open('/trees/fix', 'fix')
  // Loaded and without messages, so this thread has nothing to keep. Its tab gives way to the new
  // thread.
  store.state.aiSessions[aiThreadSessionKey('fix')] = { turns: [] } as never
  worktrees = []
  await store.refreshProjectEnvs(project().id)
  const [shown] = panes() as AiBinding[]
  // The last id is the new thread's own. 'old' stays as a tab but isn't shown, since /trees/old
  // isn't listed either.
  expect(shown).toMatchObject({ cwd: '/shop', threadTabs: ['old', 'said', 'unread', shown!.threadId] })
})

test("an agent that is asked about a pane works in that pane's folder", async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const tabId = await openCommand(store)
  const command = store.activePaneId.value!
  store.setActiveEnv(tabId, project().id, fix)
  // The tab uses `fix`, but the pin puts the command back in /shop. The agent must take the pane's
  // folder, not the tab's.
  store.pinPaneEnv(tabId, command, 'local')
  const opened = await store.newAiPaneForPane(tabId, command)
  expect(store.getPaneBinding(opened!.paneId)).toMatchObject({ kind: 'ai', cwd: '/shop' })
})

test("after its worktree is deleted, a command moves to the project's own folder, and a pinned pane stays pinned", async () => {
  await store.openPane({ binding: createProjectShellBinding(project()), placement: { mode: 'newTab' } })
  const [tabId, shell] = [store.activeTab.value!.id, store.activePaneId.value!]
  store.setActiveEnv(tabId, project().id, fix)
  // Given as /shop/web, the command opens in /trees/fix/web, because the tab already uses the
  // worktree.
  const binding = { kind: 'customScript', command: 'make', cwd: '/shop/web' } as const
  await store.openPane({
    binding,
    placement: { mode: 'activeTab' },
    effects: { autoRunCommand: 'never' },
  })
  store.pinPaneEnv(tabId, shell, 'local')
  expect(place()).toEqual(['/shop', '/trees/fix/web'])
  worktrees = []
  await store.refreshProjectEnvs(project().id)
  // With null, the command has no pin and follows the tab, so /trees/fix/web becomes /shop/web.
  // The shell's own pin isn't touched.
  store.pinPaneEnv(tabId, store.activePaneId.value!, null)
  expect(place()).toEqual(['/shop', '/shop/web'])
  const pins = listLayoutPanes(store.activeTab.value!.root).map(({ pinnedEnvId }) => pinnedEnvId)
  expect(pins).toEqual(['local', null])
})

test('after a reload a project space is still open if its tab shows only a command in a worktree', async () => {
  store.setActiveEnv(await openCommand(store), project().id, fix)
  store.openSpace(project().id)
  // Saves the state before the second page opens, since that page can only restore what was
  // stored.
  store.flushUiState()
  store = await backend.openPage()
  await store.init()
  await nextTick()
  expect([store.activeSpace.value, place()]).toEqual([project().id, ['/trees/fix/web']])
})

test('back navigation skips deleted worktrees', async () => {
  const tabId = await openCommand(store)
  store.setActiveEnv(tabId, project().id, fix)
  store.renamePane(store.activePaneId.value!, 'build')
  worktrees = []
  await store.refreshProjectEnvs(project().id)
  store.setActiveEnv(tabId, project().id, 'local')
  expect(place()).toEqual(['/shop/web'])
  // Earlier steps were recorded while the tab used /trees/fix. Going back twice must not return it
  // to that environment, which is gone.
  await store.undo()
  await store.undo()
  await nextTick()
  expect(store.getActiveEnvId(tabId, project().id)).toBe('local')
})

test('a script that is dropped elsewhere still runs in the environment of its list', async () => {
  await store.openPane({ binding: createProjectShellBinding(project()), placement: { mode: 'newTab' } })
  const [tabId, shell] = [store.state.activeTabId, store.activePaneId.value!]
  const where = () => store.getPaneEnvLocation(store.state.activeTabId, store.activePaneId.value!)!.envId
  const drop = (envId: string) =>
    store.dropScriptOnTab(tabId, shell, 'right', createProjectShellBinding(project()), envId)
  // The script runs in `fix` while the tab stays on 'local'. The next drop checks the reverse.
  drop(fix)
  expect([where(), store.getActiveEnvId(tabId, project().id)]).toEqual([fix, 'local'])
  store.setActiveEnv(tabId, project().id, fix)
  drop('local')
  expect(where()).toBe('local')
  // A new tab has no environment of its own yet, so it takes the one given with the script.
  store.openBindingInNewTab(createProjectShellBinding(project()), undefined, fix)
  expect([where(), store.getActiveEnvId(store.state.activeTabId, project().id)]).toEqual([fix, fix])
})
