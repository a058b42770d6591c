/*
 * Checks where a requested pane ends up (in an open pane, beside others or in a new tab) and in
 * which folder or environment it then works. Before each test, a new fake backend and store are
 * set up with the project "p" in /p and one worktree in /w. The tests call store methods as the
 * interface or an agent would, then compare the returned address and its `via`, or the bindings
 * that the panes have afterwards. Several tests write sessions, statuses or folders straight into
 * the state, to reach a situation without a real terminal or agent.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import type { ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import {
  createAiBinding,
  createGitCommitBinding,
  createProjectShellBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { FakeBackend } from '../../app/fake-adapter.ts'
import type { Velmora } from '../../store-slices.ts'
import { describeTab } from '../tabs/describe-tab.ts'

let backend: FakeBackend
let store: Velmora
/**
 * Only these fields exist; the cast hides the others from the type check. The script's folder is
 * that of the project, so a worktree in a result can't come from the script itself.
 */
const project = {
  id: 'p',
  name: 'Shop',
  path: '/p',
  scriptGroups: [
    { id: 'g', label: 'root', path: '/p', scripts: [{ id: 's', label: 'dev', command: 'vite', cwd: '/p' }] },
  ],
} as unknown as Project

// The answers have to be in place before the page opens and asks for them. The environment id
// "wt:/w" in the tests belongs to the tree in /w.
beforeEach(async () => {
  backend = new FakeBackend()
  const tree = { path: '/w', folder: '/w', branch: 'fix', displayName: null, threadId: null }
  backend.answers.get_git_repo_snapshot = () => ({ summary: {}, recentCommits: [] })
  backend.answers.get_git_status = () => ({ branch: 'main', rootPath: '/p' })
  backend.answers.list_git_worktrees = () => [tree]
  // Never settles, so code that awaits this answer stays pending and no session view comes from
  // the backend.
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  backend.setProjects([project])
  store = await backend.openPage()
  await store.init()
  await store.refreshProjectEnvs('p')
})
/**
 * Reads the active tab anew on each call. Once a store method has opened and activated another
 * tab, the result is for that one; panes elsewhere have to be looked up by their id.
 */
const panes = () => listLayoutPanes(store.activeTab.value!.root)

test('a script is found again in a tab that shows its project in a worktree', async () => {
  await store.newTerminalInActiveTab()
  store.setActiveEnv(store.state.activeTabId, 'p', 'wt:/w')
  const first = await store.openScript('s')
  // The address has to be the same as before. The two panes are the terminal and the script, so
  // the second call added nothing.
  expect(await store.openScript('s')).toEqual({ ...first, created: false, via: 'anyOpenPane' })
  expect(panes()).toHaveLength(2)
})

test('a script opened from a list runs in the worktree of the active tab; for agents, in the project folder', async () => {
  await store.newTerminalInActiveTab()
  store.setActiveEnv(store.state.activeTabId, 'p', 'wt:/w')
  // Nothing is said about the folder here, so the environment of the active tab decides and is
  // written to the binding as envId.
  const inWorktree = await store.openScriptInDedicatedTab('s')
  expect(store.getPaneBinding(inWorktree!.paneId)).toMatchObject({ kind: 'script', envId: 'wt:/w' })
  expect(store.getActiveEnvId(store.state.activeTabId, 'p')).toBe('wt:/w')
  // The comparison is with toEqual, because toMatchObject would also accept a binding that has an
  // envId.
  const own = await store.openScriptInDedicatedTab('s', { inCheckout: true })
  expect(store.getPaneBinding(own!.paneId)).toEqual({ kind: 'script', scriptId: 's' })
  // The active pane now uses the project's own folder, while its tab uses a worktree. The script opens where the pane is.
  const tabId = store.state.tabs[0]!.id
  store.activateTab(tabId)
  // A pinned environment goes before that of the tab. Without the pin, the request would be for
  // the script in /w, which has a pane of its own.
  store.pinPaneEnv(tabId, store.activePaneId.value!, 'local')
  expect(await store.openScriptInDedicatedTab('s')).toMatchObject({ paneId: own!.paneId, created: false })
})

test('on a phone a script opened from a list runs in the project folder, even if the active tab shows a worktree', async () => {
  await store.newTerminalInActiveTab()
  store.setActiveEnv(store.state.activeTabId, 'p', 'wt:/w')
  // Set only after the tab has switched, so the worktree is still active when the script opens and
  // has to be passed over.
  store.state.settings.mobilePreview = true
  const own = await store.openScriptInDedicatedTab('s')
  expect(store.getPaneBinding(own!.paneId)).toEqual({ kind: 'script', scriptId: 's' })
})

test('a new agent works in the environment of the active pane, also beside a pull request', async () => {
  const pullRequest = { projectId: 'p', cwd: '/p', repoFullName: 'acme/shop', number: 2, label: '#2' }
  const { tabId } = (await store.openPullRequestPaneInDedicatedTab(pullRequest))!
  // The pull request itself names /p. That the agent starts in /w can therefore only come from the
  // environment of the tab.
  store.setActiveEnv(tabId, 'p', 'wt:/w')
  const { paneId } = (await store.newAiPaneInActiveTab())!
  expect(store.getPaneBinding(paneId)).toMatchObject({ kind: 'ai', cwd: '/w' })
  const script = (await store.openScript('s'))!
  // The tab stays in the worktree while the script's pane is pinned to the project folder. The
  // next agent follows the pane and gets /p.
  store.pinPaneEnv(tabId, script.paneId, 'local')
  const other = (await store.newAiPaneInActiveTab())!
  expect(store.getPaneBinding(other.paneId)).toMatchObject({ kind: 'ai', cwd: '/p' })
})

test('a new agent beside a task works in the project of the task, not in the first project', async () => {
  const [shop] = store.state.data.projects
  // The added project goes to the front, so falling back to the first project would give /docs and
  // fail the check below.
  store.state.data.projects.unshift({ ...shop!, id: 'docs', name: 'Docs', path: '/docs', scriptGroups: [] })
  await store.openTaskPane('p', 't', { label: 'Task' })
  const thread = (await store.newAiPaneInActiveTab())!
  expect(store.getPaneBinding(thread.paneId)).toMatchObject({ kind: 'ai', cwd: '/p' })
})

test('a binding added to an empty pane beside an agent uses the environment of the agent, not of the tab', async () => {
  const { tabId, paneId } = (await store.newAiPaneInActiveTab())!
  // With keepPanes the agent stays in /p although the tab now uses the worktree. The two have to
  // differ, or the test couldn't tell which one is followed.
  store.setActiveEnv(tabId, 'p', 'wt:/w', { keepPanes: true })
  store.splitTabPane(tabId, paneId, 'horizontal')
  // The split makes the new, empty pane the active one.
  const empty = store.activePaneId.value!
  await store.addBindingToPaneTarget(
    { tabId, paneId: empty },
    createGitCommitBinding('p', '/p', 'Git · Shop'),
  )
  // Following the tab would have changed the folder to /w.
  expect(store.getPaneBinding(empty)).toMatchObject({ kind: 'gitCommit', cwd: '/p' })
})

test('a pull request that shares its tab with a terminal is found again, not opened twice', async () => {
  const request = { projectId: 'p', cwd: '/p', repoFullName: 'acme/shop', number: 2, label: '#2' }
  const made = (await store.openPullRequestPaneInDedicatedTab(request))!
  // The terminal joins the tab of the pull request, and the script then opens in a tab of its own.
  // The pull request is now neither alone in its tab nor in the active one, and still has to be
  // found.
  await store.newTerminalInActiveTab()
  await store.openScriptInNewTab('s')
  expect(await store.openPullRequestPaneInDedicatedTab(request)).toEqual({
    ...made,
    created: false,
    via: 'dedicated',
  })
})

test('a terminal beside the changes of a worktree starts in that worktree', async () => {
  const { tabId, paneId } = (await store.openGitWorktreePaneInDedicatedTab('p', '/p', '/w', 'fix'))!
  store.splitTabPane(tabId, paneId, 'horizontal')
  // The pane made by the split is the only one without a binding.
  const empty = panes().find(({ binding }) => !binding)!
  // The binding asks for /p. It is changed to /w on its way into the pane, because the neighbor
  // shows that worktree.
  await store.addBindingToPaneTarget({ tabId, paneId: empty.id }, createProjectShellBinding(project))
  expect(panes().map(({ binding }) => binding)).toMatchObject([{ worktreePath: '/w' }, { cwd: '/w' }])
})

test('a terminal row in the explorer shows the open terminal of its location, or the one that runs without a pane', async () => {
  const row = createProjectShellBinding(project)
  const { paneId } = (await store.openShellInNewDedicatedTab(row))!
  // Two terminals are open in this folder. The row opens the first one, not "Shop 2".
  await store.openShellInNewTab(row)
  // Makes the script's tab the active one, so the terminal has to be found in a tab in the
  // background.
  await store.openScriptInDedicatedTab('s')
  expect(await store.openShellInDedicatedTab(row)).toMatchObject({ paneId, created: false })
  // The key names an instance that no pane shows. Once it is reported as running, the status of
  // the row, whose key has no instance part, is "running" too.
  const key = 'shell:project:p:instance:closed'
  const status = { key, source: 'terminal', displayStatus: 'running', detail: null, updatedAt: '' }
  store.handlePaneStatusChanged({ status })
  expect(store.getShellStatus('shell:project:p')).toBe('running')
  // The instance without a pane now goes before the two open terminals. The new pane takes over
  // its id, "closed", and so connects to what is already running instead of starting another
  // terminal.
  const closed = await store.openShellInDedicatedTab(row)
  expect(store.getPaneBinding(closed!.paneId)).toMatchObject({ instanceId: 'closed' })
})

test('terminals keep their numbered names after a restart', async () => {
  // Pairs each pane's id with its title, over all tabs. Two names that were swapped by the restart
  // would therefore be noticed, not only a lost one.
  const names = (page: Velmora) =>
    page.state.tabs.flatMap(({ root }) => listLayoutPanes(root)).map(({ id }) => [id, page.getPaneTitle(id)])
  await store.newTerminalInActiveTab()
  // Terminals are numbered in the order of their creation, although the second one's key sorts before that of the first.
  await store.openShellInNewTab(createProjectShellBinding(project))
  const before = names(store)
  expect(before.map(([, name]) => name)).toEqual(['Shop', 'Shop 2'])
  // Saving happens some time after the change. Without this wait the next page could load a
  // workspace that doesn't have the second terminal yet.
  await expect.poll(() => JSON.stringify(backend.stored.workspace)).toContain('Shop 2')
  // A second page on the same backend loads what the first one stored, as after a restart.
  const next = await backend.openPage()
  await next.init()
  expect(names(next)).toEqual(before)
})

test('a thread with a new worktree starts in the project folder, not in the worktree of the active tab', async () => {
  await store.newTerminalInActiveTab()
  store.setActiveEnv(store.state.activeTabId, 'p', 'wt:/w')
  await store.newAiWorktreePaneInActiveTab()
  // The last pane in the layout is the one just added. Until its worktree exists, the target
  // "newWorktree" marks the thread, and its folder is that of the project, not /w.
  expect(panes().at(-1)!.binding).toMatchObject({ target: 'newWorktree', cwd: '/p', projectRootPath: '/p' })
})

test('a running script and a commit draft keep their environment when a thread beside them gets a worktree', async () => {
  await store.newGitCommitPaneInActiveTab()
  // An unsent message is kept under the id of the project. Together with the running status below,
  // it means that both neighbors of the thread are in use.
  store.state.git.commitMessageDrafts.p = 'Remember the'
  await store.addScriptToActiveDashboard('s')
  const status = {
    key: 'script:s',
    source: 'terminal',
    displayStatus: 'running',
    detail: null,
    updatedAt: '',
  }
  backend.emit('pane-status:changed', { status } as never)
  await store.newAiWorktreePaneInActiveTab()
  const thread = panes().at(-1)!
  // Writes the folder into the binding directly, as if the worktree had just been created.
  // followShownAiThread then lets the tab follow the thread, which is the step under test.
  Object.assign(thread.binding!, { cwd: '/w' })
  store.followShownAiThread(store.state.activeTabId, thread.id)
  expect(panes().map(({ binding }) => binding)).toMatchObject([
    { kind: 'gitCommit', cwd: '/p' },
    { kind: 'script', scriptId: 's' },
    { cwd: '/w' },
  ])
  // toMatchObject ignores additional fields, so a script that had moved to the worktree would pass
  // the check above. Only this line would notice its envId.
  expect(panes()[1]!.binding).not.toHaveProperty('envId')
})

test('focused changes keep their folder when the thread beside them gets a worktree', async () => {
  await store.newGitCommitPaneInActiveTab()
  await store.newAiWorktreePaneInActiveTab()
  const [tabId, [changes, thread]] = [store.state.activeTabId, panes()]
  // Unlike in the test before, no message has been started. The pane that has the focus is the
  // changes, while the thread beside them moves.
  store.focusPane(tabId, changes!.id)
  Object.assign(thread!.binding!, { cwd: '/w' })
  store.followShownAiThread(tabId, thread!.id)
  expect(panes()[0]!.binding).toMatchObject({ cwd: '/p' })
})

test('a reopened thread replaces an unused one, and joins any other as a thread tab', async () => {
  await store.newAiPaneInActiveTab()
  const [tabId, { id }] = [store.state.activeTabId, panes()[0]!]
  const take = (threadId: string) =>
    store.reuseAiPaneForThread(tabId, id, 'scripted', '/p', 'AI', { threadId })
  // Creates the session of a thread under the key "ai:" plus its id, which is also the key that
  // the composer update below uses.
  const show = (threadId: string) => store.ensureAiSession(`ai:${threadId}`, 'scripted', '/p', 'AI', threadId)
  // The first thread has a session but no text and no turns, so it counts as unused. "a" takes its
  // place, and no list of thread tabs is made.
  show((panes()[0]!.binding as AiBinding).threadId!)
  take('a')
  expect(panes()[0]!.binding).toMatchObject({ threadId: 'a' })
  expect(panes()[0]!.binding).not.toHaveProperty('threadTabs')
  show('a')
  // Unsent text is enough to make a thread count as used. "b" is then shown beside it, and the
  // list becomes "a", "b".
  store.updateAiSessionComposer('ai:a', { text: 'half a thought' })
  take('b')
  expect(panes()[0]!.binding).toMatchObject({ threadId: 'b', threadTabs: ['a', 'b'] })
})

test('terminals and changes stay in their folder when the thread beside them gets a worktree', async () => {
  await store.newTerminalInActiveTab()
  await store.newGitCommitPaneInActiveTab()
  await store.newAiWorktreePaneInActiveTab()
  const thread = panes().at(-1)!
  Object.assign(thread.binding!, { cwd: '/w' })
  // The terminal is idle and could move, but stays. In the next test, where the tab has no thread
  // at first, such a terminal does switch.
  store.followShownAiThread(store.state.activeTabId, thread.id)
  // Gives one entry per kind of pane. That loses nothing here, since each kind occurs once.
  const folders = panes().map(({ binding }) => [binding!.kind, 'cwd' in binding! && binding.cwd])
  expect(Object.fromEntries(folders)).toEqual({ shell: '/p', gitCommit: '/p', ai: '/w' })
})

test('a new worktree switches the thread of the tab, or, if there is none, its idle terminal', async () => {
  await store.newTerminalInActiveTab()
  const tabId = store.state.activeTabId
  // The callback supplies the id of the new environment. Here it names the existing worktree at
  // once, so nothing has to be created.
  const make = () => store.enterNewEnv(tabId, 'p', async () => 'wt:/w')
  const commit = createGitCommitBinding('p', '/p', 'Git')
  await store.openPane({ binding: commit, placement: { mode: 'activeTab' } })
  await make()
  // The commit pane stays in its folder, because a commit message may be in progress.
  expect(panes().map(({ binding }) => binding)).toMatchObject([
    { cwd: '/w' },
    { kind: 'gitCommit', cwd: '/p' },
  ])
  // Returns the terminal to /p, so that before the second round no pane is in the worktree.
  store.setActiveEnv(tabId, 'p', 'local')
  const thread = (await store.newAiPaneInActiveTab())!
  // The focus starts on the terminal. The last check can then only pass if entering the
  // environment moves the focus to the thread.
  store.focusPane(tabId, panes()[0]!.id)
  await make()
  expect(panes().map(({ binding }) => binding)).toMatchObject([
    { cwd: '/p' },
    { cwd: '/p' },
    { kind: 'ai', cwd: '/w' },
  ])
  // The thread that moved to the new worktree has the focus.
  expect(store.activePaneId.value).toBe(thread.paneId)
})

test('choosing an environment keeps the focus on the agent that is in use, not on another one there', async () => {
  await store.newAiPaneInActiveTab()
  const { paneId } = (await store.newAiPaneInActiveTab())!
  const binding = panes().find(({ id }) => id === paneId)!.binding as AiBinding
  // Both agents work in /p, so either would fit the chosen environment. The unsent text marks the
  // second one as in use.
  store.updateAiSessionComposer(`ai:${binding.threadId}`, { text: 'half a thought' })
  store.setActiveEnv(store.state.activeTabId, 'p', 'local')
  expect(store.activePaneId.value).toBe(paneId)
})

test('a chosen thread is shown at once, also while git is still asked for its worktree', async () => {
  const { paneId } = (await store.newAiPaneInActiveTab())!
  // The folder isn't among the listed worktrees, so the store has to ask git about it while
  // opening the thread.
  const entry = { id: 'other', provider: 'claude', cwd: '/gone', label: 'Other', projectRootPath: '/p' }
  // Holds back the answer until answer() is called. The check below therefore runs while the
  // opening is still waiting.
  const answer = backend.hold('list_git_worktrees')
  const opened = store.openAiThreadFromHistory(entry as never)
  // Letters typed until then would go to the former thread.
  await expect.poll(() => store.getPaneBinding(paneId)).toMatchObject({ threadId: 'other' })
  // Opening can finish only after this, so awaiting `opened` any earlier would never end.
  answer()
  await opened
})

test('a tab is reused only for the same content, or as the settings allow', async () => {
  const via = async (opened: Promise<{ via: string } | null>) => (await opened)?.via
  const { settings } = store.state
  // Panes of the library differ by their type. The third call finds the tab of the first, although
  // recordings were opened in between.
  const library = (type: string) => via(store.openLibraryContentPaneInDedicatedTab('p', 'Library', type))
  expect([await library('screenshot'), await library('recording'), await library('screenshot')]).toEqual([
    'created',
    'created',
    'dedicated',
  ])
  // Changes of worktrees are told apart by path, so /v gets its own pane and the second request
  // for /w finds the first.
  const worktree = (path: string) => via(store.openGitWorktreePaneInDedicatedTab('p', '/p', path, path))
  expect([await worktree('/w'), await worktree('/v'), await worktree('/w')]).toEqual([
    'created',
    'created',
    'anyOpenPane',
  ])
  // One commit pane serves all folders of the project. The request for /w doesn't open a second
  // pane but moves the existing one from /p to /w.
  const commit = (cwd: string) => via(store.openGitCommitPaneInDedicatedTab('p', cwd, 'Git'))
  expect([await commit('/p'), await commit('/w')]).toEqual(['created', 'gitReuse'])
  expect(panes()[0]!.binding).toMatchObject({ kind: 'gitCommit', cwd: '/w' })
  // The pane switches to the worktree, and is reused for the project there.
  await commit('/p')
  // The next request names /p again, yet the pane ends in /w, because the environment of the
  // active tab is applied to it.
  store.setActiveEnv(store.state.activeTabId, 'p', 'wt:/w')
  expect(await commit('/p')).toBe('gitReuse')
  expect(panes()[0]!.binding).toMatchObject({ kind: 'gitCommit', cwd: '/w' })
  // The same request gave "gitReuse" just before, so the different result comes from the setting
  // alone.
  settings.gitReuseProjectPane = 'never'
  expect(await commit('/p')).toBe('created')
})

test.each(['addAiThreadTab', 'newAiThreadInPane'] as const)(
  'a new thread beside one whose worktree is gone begins in the project: %s',
  async start => {
    // The folder of the project is stored beside that of the thread. It is what remains to start
    // in when the worktree no longer exists.
    const binding = (cwd: string) => createAiBinding('agent', cwd, 'AI', undefined, { projectRootPath: '/p' })
    // Opens a thread in the given folder, starts another in the same pane and returns the folder
    // of the new one, or false if the pane shows no thread.
    const cwdAfter = async (cwd: string) => {
      const opened = await store.openPane({ binding: binding(cwd), placement: { mode: 'newTab' } })
      store[start](opened!.tabId, opened!.paneId)
      const [shown] = panes()
      return shown!.binding?.kind === 'ai' && shown!.binding.cwd
    }
    // /w is a known worktree and is kept. /gone isn't listed, so the new thread starts in /p.
    expect([await cwdAfter('/w'), await cwdAfter('/gone')]).toEqual(['/w', '/p'])
  },
)

test('a thread loses its permissions with its worktree, and nothing new opens there', async () => {
  const binding = createAiBinding('agent', '/w', 'AI', undefined, { projectRootPath: '/p' })
  const opened = await store.openPane({
    binding: { ...binding, permissionMode: 'fullAccess' },
    placement: { mode: 'newTab' },
  })
  const { tabId, paneId } = opened!
  const shown = () => panes().find(({ id }) => id === paneId)!.binding
  // The added thread takes over the folder of its neighbor but not the full access that was
  // granted to it.
  store.addAiThreadTab(tabId, paneId)
  expect(shown()).toMatchObject({ cwd: '/w' })
  expect(shown()).not.toHaveProperty('permissionMode')

  // The pane shows the added thread by now, so the first one is put back with its permission
  // before its worktree disappears.
  store.updateLeaf(paneId, leaf => ({ ...leaf, binding: { ...binding, permissionMode: 'fullAccess' } }))
  store.state.aiSessions[aiThreadSessionKey(binding.threadId!)] = { turns: [] } as never
  // With an empty list the worktree in /w is gone. The refresh then has to move the thread to the
  // project folder and drop its permission in the same step, since full access was granted for the
  // worktree only.
  backend.answers.list_git_worktrees = () => []
  await store.refreshProjectEnvs('p')
  expect(shown()).toMatchObject({ cwd: '/p' })
  expect(shown()).not.toHaveProperty('permissionMode')

  // The old thread, whose worktree is gone, is opened again to be read. New terminals don't start in its worktree.
  store.updateLeaf(paneId, leaf => ({ ...leaf, binding }))
  await store.newTerminalInActiveTab()
  // Searched by kind, because the tab also has the thread that still names /w.
  const shell = panes().find(pane => pane.binding?.kind === 'shell')
  expect(shell).toMatchObject({ binding: { cwd: '/p' }, pinnedEnvId: null })
})

test('a thread never inherits the permissions of the one beside it, not even in a duplicated tab', async () => {
  const binding = createAiBinding('agent', '/p', 'AI', 'free', { threadTabs: ['free', 'unread'] })
  const opened = await store.openPane({
    binding: { ...binding, permissionMode: 'fullAccess' },
    placement: { mode: 'newTab' },
    callerThreadId: 'free',
  })
  const { tabId, paneId } = opened!
  // The copy becomes the active tab, so panes() shows the copy in the next line.
  store.duplicateTab(tabId)
  expect(panes()[0]!.binding).not.toHaveProperty('permissionMode')
  store.activateAiThreadTab(tabId, paneId, 'unread')
  // The original tab is in the background now and has to be looked up by its id.
  const [{ binding: shown }] = listLayoutPanes(store.state.tabs.find(({ id }) => id === tabId)!.root) as [
    LayoutLeaf,
  ]
  expect(shown).toMatchObject({ threadId: 'unread' })
  expect(shown).not.toHaveProperty('permissionMode')
})

test('threads of a project share a pane, unless the settings give each a tab of its own', async () => {
  // Without a thread id the call starts a new thread. The project folder for the reuse is /p each
  // time, whatever folder the thread itself works in, so threads in /w or /elsewhere can still
  // join the pane.
  const open = (cwd: string, callerThreadId?: string) =>
    store.openPane({
      binding: createAiBinding('agent', cwd, 'AI', callerThreadId, { projectRootPath: '/p' }),
      placement: { mode: 'dedicated' },
      reuse: { ai: true },
      callerThreadId,
      aiProjectCwd: '/p',
    })
  const first = (await open('/p', 'one'))!
  expect(first.via).toBe('created')
  expect(await open('/w', 'two')).toEqual({ ...first, created: false, via: 'aiReuse' })
  expect(panes()[0]!.binding).toMatchObject({ threadId: 'two', threadTabs: ['one', 'two'], cwd: '/w' })
  // A new thread opens in the same pane, although it works in another folder.
  expect(await open('/p')).toEqual({ ...first, created: false, via: 'aiReuse' })
  // The binding has room for one folder, that of the shown thread. When "two" goes to the
  // background, its /w moves to threadContexts, so that it can be shown there again later.
  expect(panes()[0]!.binding).toMatchObject({ cwd: '/p', threadContexts: { two: { cwd: '/w' } } })
  expect((await open('/elsewhere', 'three'))!.via).toBe('aiReuse')
  // If the active pane is empty, the new thread opens there instead of joining the others.
  store.splitTabPane(store.state.activeTabId, store.activePaneId.value!, 'vertical')
  // The split leaves an empty pane active in the same tab.
  const room = store.activePaneId.value
  expect(await open('/p')).toMatchObject({ paneId: room, via: 'placed' })
  expect(store.getPaneBinding(room!)).toMatchObject({ kind: 'ai', cwd: '/p' })
  // The request still allows reuse, but the setting goes first.
  store.state.settings.aiReuseProjectPane = 'never'
  expect((await open('/p', 'four'))!.via).toBe('created')
})

test('a pull request reveals the requested file, also twice and in a pane that shows its changes', async () => {
  const request = { projectId: 'p', cwd: '/p', label: 'PR', repoFullName: 'a/b', number: 7 }
  // Asks for the tab "checks" in every call, also when a path is given, so the two wishes compete
  // below.
  const open = (path?: string) => store.openPullRequestPaneInDedicatedTab(request, { tab: 'checks', path })
  const { paneId } = (await open())!
  expect(panes()[0]!.pullRequestTab).toBe('checks')
  // Turns the pane into one of another kind for the same pull request. It still has to be found,
  // by project, repository and number.
  store.updateLeaf(paneId, leaf => ({
    ...leaf,
    binding: { ...request, kind: 'pullRequestDiff', path: null },
  }))
  expect(await open('a.ts')).toMatchObject({ paneId, via: 'dedicated' })
  // The requested path goes before the requested tab, because a file can only be revealed among
  // the changes.
  expect(panes()[0]!.pullRequestTab).toBe('changes')
  expect(store.state.pullRequestRevealRequest).toEqual({ paneId, path: 'a.ts', line: null, token: 1 })
  await open('a.ts')
  // Both requests name the same pane and file, so they differ only in the token, which goes from 1
  // to 2. Without it, the second request would look like no change.
  expect(store.state.pullRequestRevealRequest!.token).toBe(2)
  // "Check out" changes the folder of the pane's project, so another clone of the repository has its own pane.
  const inClone = { ...request, projectId: 'q', cwd: '/q' }
  expect((await store.openPullRequestPaneInDedicatedTab(inClone))!.via).toBe('created')
})

test('a pull request binding uses the forge of its project, unless it names another', async () => {
  const gitlab = { forge: 'gitlab', instance: 'gitlab.com' } as const
  const github = { forge: 'github', instance: 'github.com' } as const
  // The request below names no forge, so the one in the binding has to come from this entry for
  // the project.
  store.state.pullRequests.forgeRepoByProjectId.p = { ...gitlab, repoFullName: 'a/b' } as ForgeRepo
  const request = { projectId: 'p', cwd: '/p', label: 'PR', repoFullName: 'a/b', number: 7 }
  const made = (await store.openPullRequestPaneInDedicatedTab(request))!
  expect(panes()[0]!.binding).toMatchObject(gitlab)
  // Naming the forge that was filled in before leads to the same pane. GitHub with the same
  // repository name and number is another pull request and gets a new one.
  expect(await store.openPullRequestPaneInDedicatedTab({ ...request, ...gitlab })).toMatchObject({
    paneId: made.paneId,
    created: false,
  })
  expect((await store.openPullRequestPaneInDedicatedTab({ ...request, ...github }))!.created).toBe(true)
})

test('a terminal gets its row in the explorer as soon as it opens, however it was opened', async () => {
  await store.newTerminalInActiveTab()
  expect(store.state.explorer.savedShellIds).toEqual(['shell:project:p'])
  // This terminal has the same folder as the first but belongs to a script group. Its row is kept
  // under the key of the group, so it is added as a second row instead of being taken for the
  // first.
  const shell = { scope: 'package', projectId: 'p', groupId: 'g', label: 'Shop', cwd: '/p' } as const
  await store.openShellInDedicatedTab(shell)
  expect(store.state.explorer.savedShellIds).toEqual(['shell:project:p', 'shell:group:g'])
})

test('a pane opened by an agent beside the active one takes neither the focus nor its space', async () => {
  await store.newTerminalInActiveTab()
  // Keeps the current focus request for comparison. A new request would show even if it led to the
  // same pane.
  const [here, request] = [panes()[0]!.id, store.state.paneFocusRequest]
  const opened = await store.openArtifact('counter', 'Counter', { focus: false })
  expect(opened).toMatchObject({ created: true, tabId: store.state.activeTabId })
  expect(store.activePaneId.value).toBe(here)
  expect(store.state.paneFocusRequest).toBe(request)
  await store.openArtifact('clock', 'Clock', { focus: false })
  // The second artifact's pane opens beside the first one, so that the active pane doesn't get smaller again.
  expect(
    panes()
      .map(({ id }) => id)
      .slice(0, 2),
  ).toEqual([here, opened!.paneId])
})

test('a pane opened from a list replaces the active tab if that is empty and unnamed', async () => {
  const labels = () => store.state.tabs.map(({ id }) => store.getTabLabel(id))
  // The tab from the start is empty and has no name, so the script takes its place and only one
  // label remains.
  await store.openScriptInDedicatedTab('s')
  expect(labels()).toEqual(['dev'])
  store.newWorkspace()
  // The name alone protects this tab. It is as empty as the one before, but the task board opens
  // after it instead of replacing it.
  await store.renameTab(store.state.activeTabId, 'Day work')
  await store.openTaskBoardPane('p')
  expect(labels()).toEqual(['dev', 'Day work', 'Tasks · Shop'])
  // Undo removes the tab of the board and leaves the named one.
  await store.undo()
  expect(labels()).toEqual(['dev', 'Day work'])
})

test('tabs with the same name are distinguished by the names of their panes', async () => {
  // Puts two terminals into each of two tabs. After the second and the fourth, a new tab follows,
  // so an empty third one remains at the end, which has no description.
  for (let count = 1; count <= 4; count++) {
    await store.newTerminalInActiveTab()
    if (count % 2 === 0) store.newWorkspace()
  }
  const details = store.state.tabs.map(({ id }) => describeTab(store, id))
  expect(details).toEqual(['Shop, Shop 2', 'Shop 3, Shop 4', undefined])
})

test('a thread dragged out of its pane opens beside it, and undo returns it', async () => {
  const { workspaceDrag } = await import('./pane-drag.ts')
  // The pane shows "b". "a" and "b" work in the folder of the binding, /p, while "c" has a context
  // of its own with /w.
  const shown = {
    ...createAiBinding('agent', '/p', 'AI', 'b', { threadTabs: ['a', 'b', 'c'] }),
    threadContexts: { c: { cwd: '/w', provider: 'other', projectRootPath: '/p' } },
  }
  const { tabId, paneId } = (await store.openPane({ binding: shown, placement: { mode: 'newTab' } }))!
  const threads = () =>
    panes().map(({ binding }) =>
      binding?.kind === 'ai' ? [binding.threadId, binding.cwd, binding.threadTabs] : null,
    )
  const before = threads()

  // Each case has the dragged thread with its folder, then what stays in the pane. Dragging the
  // shown "b" makes "c" the shown thread, so the pane changes to /w. Dragging "c" from the
  // background leaves "b" and /p as they were.
  for (const [threadId, cwd, left] of [
    ['b', '/p', ['c', '/w', ['a', 'c']]],
    ['c', '/w', ['b', '/p', ['a', 'b']]],
  ] as const) {
    const binding = store.bindThreadAlone(shown, threadId)
    // The drop itself only names the target and the binding. Where the thread came from is read
    // from this shared value, which has to be set first so that the thread is also taken out of
    // its old pane.
    workspaceDrag.value = { kind: 'binding', binding, from: { tabId, paneId } }
    store.dropScriptOnTab(tabId, paneId, 'right', binding)
    // The new pane has no list of thread tabs, since it holds a single thread.
    await expect.poll(threads).toEqual([left, [threadId, cwd, undefined]])
    expect(store.activePaneId.value).not.toBe(paneId)
    workspaceDrag.value = null
    await store.undo()
    // Undo has to restore the list, the shown thread and the folders, as the second round starts
    // from the same pane.
    expect(threads()).toEqual(before)
  }
})

test('panes that an agent opens never change the active tab or the focus, also after a wait', async () => {
  const { createBackgroundStore } = await import('../../assistant/background-store.ts')
  const own = await store.newTerminalInActiveTab()
  // Works on the same state as the store, so the panes it opens show up in the checks below.
  const background = createBackgroundStore(store)
  // The three values that a user would notice changing: the active tab, the active pane and the
  // last focus request.
  const where = () => [store.state.activeTabId, store.activePaneId.value, store.state.paneFocusRequest]
  const before = where()
  await background.openScriptInDedicatedTab('s')
  await background.newGitCommitPaneInActiveTab()
  await background.openTaskBoardPane('p')
  expect(where()).toEqual(before)
  expect(own!.paneId).toBe(store.activePaneId.value)
  // The script and the task board each got a tab, which makes three with the first. The commit
  // pane went into the active tab, beside the terminal.
  expect([store.state.tabs.length, panes().length]).toEqual([3, 2])
})
