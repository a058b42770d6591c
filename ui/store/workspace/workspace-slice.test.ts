/*
 * Drives the workspace store as a page would and checks how tabs, panes, terminals, AI threads and
 * dashboards react, above all to undo, redo and reopening. Before each test a new FakeBackend gets
 * its answers and a project, then a page is opened and its store initialised. Tests call store
 * methods and read the result back through the layout tree, the toasts shown, the list of dropped
 * terminals and the dashboards the backend holds. Many store methods change the layout at once and
 * finish later, so some calls are deliberately not awaited and their late effects are polled for.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { findStackOfPane, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { createAiBinding, createGitCommitBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { filterRecentlyClosedWorkspaces } from '@/model/workspace/tabs/closed-workspaces.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'

/**
 * Vitest moves vi.mock above the imports, so the record its factory writes to has to be hoisted
 * with it. It is an object with a field because beforeEach swaps the array, and the mock must then
 * write to the new one.
 */
const toasts = vi.hoisted(() => ({ shown: [] as { title?: string; actions?: { onClick: () => void }[] }[] }))
// The visible toasts are a real Vue ref, so code that watches the queue notices when one leaves.
// Vue is imported inside the factory, as the hoisted factory can't rely on the imports of this
// module.
vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  const list = ref<{ id: string }[]>([])
  const queue = {
    toasts: list,
    // A toast is recorded twice: shown keeps it even after it has left the queue, so a test can
    // still press its buttons, while list holds what is visible now.
    add: (toast: never) => {
      toasts.shown.push(toast)
      list.value = [...list.value, toast]
    },
    remove: (id: string) => (list.value = list.value.filter(toast => toast.id !== id)),
  }
  // The same queue object is returned on each call, so a test that empties the list acts on the
  // toasts the store has added.
  return { useToastQueue: () => queue }
})

let backend: FakeBackend
let store: Velmora
/**
 * Ids of the panes whose terminals the store told the backend to drop, in order. An empty list
 * proves that a closed or moved pane could still get its terminal back.
 */
const dropped: string[] = []

beforeEach(async () => {
  backend = new FakeBackend()
  // Emptied in place, because the answer registered below pushes to this same array.
  dropped.length = 0
  toasts.shown = []
  const { answers, stored } = backend
  // The least a terminal needs to count as started. All panes share the session id 's', which is
  // what the test that ends a command expects to see stopped.
  const paneState = (paneId: string) => ({
    paneId,
    key: `k:${paneId}`,
    sessionId: 's',
    epoch: 1,
    stateSeq: 1,
  })
  answers.ensure_terminal_pane = ({ request }: { request: { paneId: string } }) => paneState(request.paneId)
  answers.start_terminal_panes = ({ paneIds }: { paneIds: string[] }) => paneIds.map(paneState)
  // void discards the new length that push returns, so the backend answers with nothing.
  answers.drop_terminal_pane = ({ paneId }: { paneId: string }) => void dropped.push(paneId)
  // Replaces stored.data instead of changing it, and returns the new object, which
  // upsert_dashboard passes on as its change.
  const saveDashboards = (dashboards: SavedDashboard[]) => (stored.data = { ...stored.data, dashboards })
  answers.save_dashboards = ({ dashboards }: { dashboards: SavedDashboard[] }) => saveDashboards(dashboards)
  answers.delete_dashboard = ({ dashboardId }: { dashboardId: string }) =>
    saveDashboards(stored.data.dashboards.filter(({ id }) => id !== dashboardId))
  answers.upsert_dashboard = ({
    dashboardId,
    ...fields
  }: SavedDashboard & { dashboardId: string | null }) => {
    // A dashboard saved for the first time, with a null id, becomes 'd1', which is why tests can
    // open 'd1' by name. Two new dashboards would thus overwrite each other; a test that needs two
    // has to assign the ids itself.
    const dashboard = { ...fields, id: dashboardId ?? 'd1' }
    const others = stored.data.dashboards.filter(({ id }) => id !== dashboard.id)
    return { change: saveDashboards([...others, dashboard]), dashboard }
  }
  backend.addProject('/p')
  store = await backend.openPage()
  await store.init()
})

/**
 * Looked up anew on each call, since the active tab changes during a test. The assertion relies on
 * there being an active tab, which holds even after the last one was closed: that leaves an empty
 * tab.
 */
const active = (): WorkspaceTab => store.activeTab.value!
/**
 * Ids in layout order, so the tests can read positions from them: a pane moved to the left of
 * another comes before it.
 */
const paneIds = (tab = active()) => listLayoutPanes(tab.root).map(({ id }) => id)
async function openShell(): Promise<string> {
  // Terminals are numbered by their time of creation in milliseconds, so two must not be created in the same one.
  await new Promise(resolve => setTimeout(resolve, 2))
  // A new terminal takes the focus, so the active pane afterwards is the one just created.
  await store.newTerminalInActiveTab()
  return store.activePaneId.value!
}

test('panes can be split, stacked, moved to another tab and closed, and each step can be undone', async () => {
  const first = await openShell()
  const second = await openShell()
  expect(paneIds()).toEqual([first, second])
  // Dropping a pane on the header of another makes a stack of both, with the dropped one in front:
  // index 1 of [first, second].
  store.movePaneOnTab(active().id, second, first, 'header')
  expect(active().root).toMatchObject({ kind: 'stack', activeIndex: 1 })
  // Dropping it on the left edge takes it out of the stack again and puts it before the other one.
  store.movePaneOnTab(active().id, second, first, 'left')
  expect(paneIds()).toEqual([second, first])

  const from = active().id
  const { tabId } = store.newWorkspace()
  store.movePaneToTab(from, first, tabId)
  expect([active().id, paneIds()]).toEqual([tabId, [first]])
  store.movePaneToTab(from, second, tabId)
  // The tab that lost its last pane is removed with the move.
  expect(store.state.tabs.map(({ id }) => id)).toEqual([tabId])

  // Three steps are taken back: the move of the second pane, the move of the first, and the new
  // tab. The old tab returns with the order it had before the moves, [second, first].
  await store.undo()
  await store.undo()
  await store.undo()
  expect([active().id, paneIds()]).toEqual([from, [second, first]])
  await store.redo()
  expect(active().id).toBe(tabId)
  // Moving a pane, or removing a tab because its panes moved away, must not end a terminal.
  expect(dropped).toEqual([])
})

test('closing a pane focuses the one that takes its space', async () => {
  // The elements of an array literal are evaluated in order, so each terminal is finished before
  // the next one starts. Other tests rely on this as well.
  const [, server] = [await openShell(), await openShell()]
  // Adds a pane below the server, which makes it the last one in layout order.
  store.splitTabPane(active().id, server, 'vertical')
  const below = paneIds().at(-1)!
  store.focusPane(active().id, below)
  // Not awaited: the layout and the focus must be right as soon as the call returns, not when its
  // promise settles.
  void store.closeTabPane(active().id, below)
  expect(store.activePaneId.value).toBe(server)
  // The same rule inside a stack: the empty tab lies over the server, so closing it uncovers the
  // server and not the first pane.
  store.newEmptyStackTab(active().id, server)
  void store.closeTabPane(active().id, store.activePaneId.value!)
  expect(store.activePaneId.value).toBe(server)
})

test('"Undo" restores each closed pane in its place, in any order', async () => {
  const [a, b, c] = [await openShell(), await openShell(), await openShell()]
  // Now a stands beside a split with b above c. Closing a and b dissolves both splits, so each
  // undo has to rebuild one.
  store.movePaneOnTab(active().id, c, b, 'bottom')
  const tabId = active().id
  const before = active().root
  for (const paneId of [a, b]) void store.closeTabPane(tabId, paneId)
  // The first action of each toast is its undo. The toast for a came first, so it is the older
  // one.
  const [older, newer] = toasts.shown.map(({ actions }) => actions![0]!.onClick)
  // Pressing the older button first rules out simply restoring the layout from before that step,
  // because this would bring back b too. Instead [c] becomes [a, c], then [a, b, c].
  older!()
  await expect.poll(paneIds).toEqual([a, c])
  newer!()
  await expect.poll(paneIds).toEqual([a, b, c])
  // Node ids are left out, as a rebuilt split need not have its former id; JSON.stringify omits
  // keys whose value is undefined. Which pane stands where was already checked through paneIds.
  const shape = (node: unknown) => JSON.stringify(node, (key, value) => (key === 'id' ? undefined : value))
  expect(shape(active().root)).toBe(shape(before))
  expect(dropped).toEqual([])
})

test('reopening a tab with the shortcut removes its toast and keeps its terminals', async () => {
  // beforeEach resets the record of shown toasts but not the visible queue, and the count below
  // must start from zero.
  useToastQueue().toasts.value = []
  const paneId = await openShell()
  const { id } = active()
  store.newWorkspace()
  await store.closeTab(id)
  expect(useToastQueue().toasts.value).toHaveLength(1)
  store.reopenLastClosedWorkspace()
  // Here the toast leaves because the tab is back, not because the offer ran out. The two must be
  // told apart, or the terminal of the reopened tab would be dropped.
  await expect.poll(() => useToastQueue().toasts.value).toEqual([])
  expect([active().id, paneIds(), dropped]).toEqual([id, [paneId], []])
})

test('a stack dropped among the tabs of another is inserted there, and its active pane is focused', async () => {
  const [a, b, c, d] = [await openShell(), await openShell(), await openShell(), await openShell()]
  store.movePaneOnTab(active().id, b, a, 'header')
  store.movePaneOnTab(active().id, d, c, 'header')
  const stackOf = (paneId: string) => findStackOfPane(active().root, paneId)!.id
  // Moves the focus off d, so that the last expectation can show that the drop itself focuses it.
  store.focusPane(active().id, a)
  // The stack [c, d] is inserted before b in the stack [a, b], which gives a, c, d, b. Since d was
  // in front in its own stack, it gets the focus.
  store.reorderStackTab(active().id, stackOf(d), stackOf(a), b)
  expect([paneIds(), store.activePaneId.value]).toEqual([[a, c, d, b], d])
})

test('the status of a tab includes its threads, except archived ones', async () => {
  await openShell()
  await store.openPane({
    binding: { ...createAiBinding('x', '/p', 'a'), threadId: 'a' },
    placement: { mode: 'activeTab' },
  })
  const status = () => store.getTabDisplayStatus(active().id)
  expect(status()).toBe('idle')
  const thread = { activity: 'streaming', status: 'ready', archived: false, pending: [] }
  // Summaries are keyed by thread id, here the thread shown in the pane opened above. Its
  // streaming makes the whole tab count as running, although the terminal beside it is idle.
  store.state.aiThreadSummaries = { a: thread as unknown as AiThreadSummary }
  expect(status()).toBe('running')
  // The thread still claims to stream, so the idle status can only come from its being archived.
  store.state.aiThreadSummaries = { a: { ...thread, archived: true } as unknown as AiThreadSummary }
  expect(status()).toBe('idle')
})

test('visible threads exclude those hidden in a stack or by a full-screen pane', async () => {
  const threads = ['a', 'b', 'c']
  for (const threadId of threads)
    await store.openPane({
      binding: { ...createAiBinding('x', '/p', threadId), threadId },
      placement: { mode: 'activeTab' },
    })
  const [, second, third] = paneIds()
  // Sorted, so that the test depends on which threads are visible and not on the order in which
  // they are collected.
  const seen = () => [...store.visibleAiThreadIds.value].toSorted()
  expect(seen()).toEqual(threads)
  // c is dropped on the header of b and covers it, so b is no longer visible.
  store.movePaneOnTab(active().id, third!, second!, 'header')
  expect(seen()).toEqual(['a', 'c'])
  // The full-screen pane shows c and hides a, though a is in front in its own place.
  store.state.fullscreenPane = { tabId: active().id, paneId: third! }
  expect(seen()).toEqual(['c'])
})

test('a closed pane keeps its terminal until its toast is gone', async () => {
  const first = await openShell()
  const second = await openShell()
  await store.ensureTerminalPane(first)
  await store.ensureTerminalPane(second)
  void store.closeTabPane(active().id, second)
  expect([paneIds(), store.activePaneId.value]).toEqual([[first], first])
  // Undo is pressed while the terminal still exists, so the pane can return with it.
  toasts.shown.at(-1)!.actions![0]!.onClick()
  await expect.poll(() => paneIds()).toEqual([first, second])

  void store.closeTabPane(active().id, second)
  // Imported again inside the test, because each page has its own instance of the modules.
  const { useToastQueue } = await import('@/platform/toast-queue.ts')
  expect(dropped).toEqual([])
  // Emptying the queue is how a toast ends here. With it the offer to undo is gone, and the
  // terminal of the closed pane is dropped, while the one still open is left alone.
  useToastQueue().toasts.value = []
  await expect.poll(() => dropped).toEqual([second])
})

test('closing a terminal names the command that goes on, and offers to end it', async () => {
  const ended: string[] = []
  backend.answers.stop_session = ({ sessionId }: { sessionId: string }) => void ended.push(sessionId)
  await openShell()
  const second = await openShell()
  const { ensure_terminal_pane: ensure } = backend.answers
  backend.answers.ensure_terminal_pane = given => {
    // The key is computed from the pane's current binding, in place of the plain 'k:' key of the
    // default answer. It has to be done on each call, since the pane doesn't exist before its
    // terminal is opened.
    const key = getBindingRuntimeKey(
      listLayoutPanes(active().root).find(({ id }) => id === second)!.binding,
      second,
    )
    return {
      ...(ensure!(given) as object),
      key,
      command: 'ssh prod',
      displayStatus: 'running',
      status: 'running',
    }
  }
  await store.ensureTerminalPane(second)
  void store.closeTabPane(active().id, second)
  const { actions, ...toast } = toasts.shown.at(-1)!
  expect(toast).toMatchObject({ description: '“ssh prod” still runs' })
  // Undo is the first action and ending the command the last. The session stopped is 's', the id
  // taken over from the default answer.
  actions!.at(-1)!.onClick()
  await expect.poll(() => ended).toEqual(['s'])
})

test('a terminal opened in a cleared pane survives the end of the toast', async () => {
  const pane = await openShell()
  await store.ensureTerminalPane(pane)
  // The pane stays and keeps its id while its terminal is taken out, so the toast and the next
  // terminal concern the same pane id.
  void store.clearPaneScript(active().id, pane)
  await store.newTerminalInPane(active().id, pane)
  // A different key and session mark this as a new terminal, not the one that was cleared.
  backend.answers.ensure_terminal_pane = () => ({ paneId: pane, key: 'other', sessionId: 't', epoch: 1 })
  await store.ensureTerminalPane(pane)
  const { useToastQueue } = await import('@/platform/toast-queue.ts')
  useToastQueue().toasts.value = []
  // Waits for one timer turn, so a drop set off by the emptied queue would have arrived. Polling
  // for an empty list would succeed at once and prove nothing.
  await new Promise(resolve => setTimeout(resolve))
  expect([paneIds(), dropped]).toEqual([[pane], []])
})

test('what a pane showed before it was replaced can be brought back, also after later changes', async () => {
  const pane = await openShell()
  const { id } = active()
  const shown = () => listLayoutPanes(active().root).map(({ binding }) => binding?.kind)
  const replace = () =>
    store.addBindingToPaneTarget(
      { tabId: id, paneId: pane, replace: true },
      createGitCommitBinding('p', '/p', 'p'),
    )
  // Picks the newest replacement toast by its title, since other toasts may have been shown after
  // it.
  const undo = () => toasts.shown.findLast(({ title }) => title === 'Pane replaced')!.actions![0]!.onClick()
  await replace()
  // The replaced terminal isn't dropped while its toast can still bring it back.
  expect([shown(), dropped]).toEqual([['gitCommit'], []])
  undo()
  await expect.poll(shown).toEqual(['shell'])

  await replace()
  // The layout has changed since the replacement. Undo must now bring the terminal back without
  // taking away the commit pane, so both are shown at the end.
  store.splitTabPane(id, pane, 'vertical')
  undo()
  await expect.poll(shown).toContain('shell')
  expect(shown()).toContain('gitCommit')
})

test('reopening a tab that was emptied before it was closed restores its last pane', async () => {
  await openShell()
  const older = active().id
  store.newWorkspace()
  const pane = await openShell()
  const { id } = active()
  // Closed first, so an older entry exists. If the emptied tab were not remembered with its pane,
  // the shortcut would bring back this one.
  await store.closeTab(older)
  // Leaves the tab empty before it is closed; the closed pane has to be remembered along with the
  // tab.
  void store.closeTabPane(id, pane)
  await store.closeTab(id)
  store.reopenLastClosedWorkspace()
  expect([active().id, paneIds()]).toEqual([id, [pane]])
})

test('a dashboard that could not be saved keeps its name in the dialog', async () => {
  await openShell()
  const { upsert_dashboard: save } = backend.answers
  // The save fails. The dialog must stay open with the name typed, so the second confirmation
  // works without entering it again.
  backend.answers.upsert_dashboard = () => Promise.reject(new Error('gone'))
  store.promptSaveDashboard()
  store.state.saveDashboardName = 'Web'
  await store.confirmSaveDashboard()
  expect(store.state).toMatchObject({ saveDashboardOpen: true, saveDashboardName: 'Web' })
  backend.answers.upsert_dashboard = save
  await store.confirmSaveDashboard()
  expect([store.state.saveDashboardOpen, active().name]).toEqual([false, 'Web'])
})

test('a dashboard is saved after changes, and its deletion can be undone', async () => {
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  // Answers each confirmation with yes, or the deletions below would wait for a user.
  setConfirmationPresenter(async () => true)
  await openShell()
  // Naming a plain tab turns it into a saved dashboard; spaces around the name are removed.
  await store.renameTab(active().id, ' Build ')
  expect(active()).toMatchObject({ kind: 'dashboard', name: 'Build', readOnly: true })
  await openShell()
  expect(active().dirty).toBe(true)
  const tabId = active().id
  // Closing waits for the changes to be saved: the stored dashboard has both terminals, although
  // the tab was marked as changed just before.
  await store.closeTab(tabId)
  expect(listLayoutPanes(backend.stored.data.dashboards[0]!.root)).toHaveLength(2)
  expect(active().root).toBeNull()

  store.openDashboard('d1')
  expect(paneIds()).toHaveLength(2)
  await store.promptDeleteDashboard()
  expect(backend.stored.data.dashboards).toEqual([])
  // Undo has to restore both sides, the stored dashboard and the link of the tab to it.
  await store.undo()
  expect(backend.stored.data.dashboards).toHaveLength(1)
  expect(active().dashboardId).toBe('d1')

  // After the dashboard was deleted, its panes can also be reopened as a normal tab.
  await store.promptDeleteDashboard()
  store.reopenClosedWorkspace(store.state.recentlyClosedWorkspaces[0]!.id)
  expect(active()).toMatchObject({ kind: 'workspace', name: 'Build' })
  expect(paneIds()).toHaveLength(2)
})

test('a terminal that was the last pane of the last tab is listed as closed, and comes back in its place', async () => {
  const pane = await openShell()
  const { id } = active()
  // The last tab isn't removed but stays with a null root, and what it held is listed as closed.
  await store.closeTabPane(id, pane)
  const { data, recentlyClosedWorkspaces, tabs } = store.state
  // The tabs are read from the store on each call, so the list reflects the reopened tab.
  const list = () =>
    filterRecentlyClosedWorkspaces(recentlyClosedWorkspaces, store.state.tabs, data.dashboards)
  expect([tabs.length, active().root, list().length]).toEqual([1, null, 1])
  // Reopening uses the empty tab's place: still one tab, with the former id, and nothing left in
  // the list.
  store.reopenClosedWorkspace(id)
  expect([store.state.tabs.length, active().id, paneIds(), list()]).toEqual([1, id, [pane], []])
})

test('undo while a dashboard is being saved is saved, too', async () => {
  await openShell()
  await store.renameTab(active().id, 'Build')
  // Keeps the next save unanswered until answer() is called, so the undo falls into the time in
  // which the save is under way.
  const answer = backend.hold('upsert_dashboard')
  // Naming the tab has already saved, hence a count relative to this point.
  const saves = backend.countCalls('upsert_dashboard')
  await openShell()
  await expect.poll(() => backend.countCalls('upsert_dashboard')).toBe(saves + 1)
  await store.undo()
  // The save with two terminals is answered only now. Another must follow it with the state after
  // the undo, or the backend would keep two panes.
  answer()
  await expect.poll(() => listLayoutPanes(backend.stored.data.dashboards[0]!.root)).toHaveLength(1)
  expect(paneIds()).toHaveLength(1)
})

test('closing a pane while its tab is being renamed is a separate undo step, and the new name stays', async () => {
  const [, pane] = [await openShell(), await openShell()]
  const tabId = active().id
  await store.renameTab(tabId, 'Build')
  const { upsert_dashboard: save } = backend.answers
  let answer = () => {}
  // The executor runs at once, so answer is set before it can be called. Saves below wait for this
  // promise.
  const isAnswered = new Promise<void>(resolve => (answer = resolve))
  backend.answers.upsert_dashboard = async (...given) => {
    await isAnswered
    return save!(...given)
  }
  const named = store.renameTab(tabId, 'Watch')
  const before = store.lastStepAt()
  // The pane is closed between the start and the end of the renaming. A later step time shows that
  // the two weren't merged into one undo step.
  void store.closeTabPane(active().id, pane!)
  expect(store.lastStepAt()).toBeGreaterThan(before)
  const closed = store.closeTab(tabId)
  // Has to come before the await below, as the renaming can't finish while its save is waiting.
  answer()
  await Promise.all([named, closed])
  // The save made by closing the tab must not write the former name 'Build' back.
  expect(backend.stored.data.dashboards[0]!.name).toBe('Watch')
})

test('of two tabs that are named at once, the later one can be undone alone', async () => {
  await openShell()
  const first = active().id
  store.newWorkspace()
  await openShell()
  const { upsert_dashboard: save } = backend.answers
  // Uses the name as the id, so that the two dashboards don't both become 'd1'.
  backend.answers.upsert_dashboard = (given: SavedDashboard) =>
    save!({ ...given, dashboardId: given.name } as never)
  // Both renamings begin before either is finished. Each must still be its own step, so that undo
  // takes back 'Watch' and leaves 'Build' stored.
  await Promise.all([store.renameTab(first, 'Build'), store.renameTab(active().id, 'Watch')])
  await store.undo()
  expect(backend.stored.data.dashboards.map(({ name }) => name)).toEqual(['Build'])
})

test('a custom pane title lasts until the default title is entered; a custom script is renamed itself', async () => {
  const pane = await openShell()
  const other = await openShell()
  const [usual, usualOther] = [pane, other].map(store.getPaneTitle)
  store.renamePane(pane, ' api ')
  expect([pane, other].map(store.getPaneTitle)).toEqual(['api', usualOther])
  store.renamePane(pane, '  ')
  store.renamePane(other, usual!)
  await store.undo()
  expect(store.getPaneTitle(pane)).toBe(usual)
  await store.redo()
  store.renamePane(pane, usual!)
  // Entering the default title clears the override instead of storing the same text, so the pane
  // follows its default title again.
  expect(listLayoutPanes(active().root)[0]!.titleOverride).toBeNull()

  const command = { name: 'greet', command: 'echo hi', cwd: '/p' }
  const { paneId } = (await store.openCustomScriptInDedicatedTab(command))!
  // For a custom script the name in its binding changes, while the command and its directory stay
  // as they were.
  store.renamePane(paneId, 'hello')
  expect(store.getPaneBinding(paneId)).toMatchObject({ ...command, name: 'hello' })
})

test('a terminal keeps its number when tabs are reordered', async () => {
  const panes = [await openShell(), await openShell()]
  const names = panes.map(store.getPaneTitle)
  // The first terminal has no number; the second has the same name followed by 2.
  expect(names[1]).toBe(`${names[0]} 2`)
  store.state.tabs = store.state.tabs.toReversed()
  expect(panes.map(store.getPaneTitle)).toEqual(names)
})

test('git panes are named after their checkout and the current name of their project', async () => {
  const { id, path } = store.state.data.projects[0]!
  const panes: string[] = []
  for (const cwd of ['/trees/login', path]) {
    const binding = createGitCommitBinding(id, cwd, 'Git · former name')
    panes.push((await store.openPane({ binding, placement: { mode: 'newTab' } }))!.paneId)
  }
  // The title is built from the project's present name, not from the label stored in the binding.
  // A checkout other than the project's own path adds its last folder, so '/trees/login' ends in
  // 'login'.
  expect(panes.map(store.getPaneTitle)).toEqual(['Git · /p · login', 'Git · /p'])
})

test('a dashboard opens with the current names of its terminals', async () => {
  await openShell()
  await store.renameTab(active().id, 'Build')
  await store.closeTab(active().id)
  // A second terminal, opened after the dashboard was saved and closed. Renaming through it must
  // reach the binding stored in the dashboard too.
  const shell = store.getPaneBinding(await openShell())
  // Also narrows the type, as promptRenameShell is given a shell binding.
  if (shell?.kind !== 'shell') throw new Error('No terminal was opened.')
  store.promptRenameShell(shell)
  store.state.renameShellName = 'api'
  store.confirmRenameShell()
  store.openDashboard('d1')
  expect(store.getPaneBinding(paneIds()[0]!)).toMatchObject({ label: 'api' })
})

test('an open script is focused instead of opened again', async () => {
  const opened = await store.openScript('s1')
  store.newWorkspace()
  expect(await store.openScript('s1')).toMatchObject({ paneId: opened!.paneId, created: false })
  const tabs = store.state.tabs.length
  await store.openScriptInDedicatedTab('s2')
  await store.openScriptInDedicatedTab('s2')
  expect(store.state.tabs).toHaveLength(tabs + 1)
  const { withPaneActivation } = await import('./panes/pane-activation.ts')
  const before = active().id
  // Without focus the open script can't simply be activated, so one more tab is opened in the
  // background: tabs + 2 in all, with the active tab unchanged.
  await withPaneActivation({ focus: false }, () => store.openScriptInDedicatedTab('s2'))
  expect([store.state.tabs.length, active().id]).toEqual([tabs + 2, before])
})

test('closing a tab activates the one visited before it, and the tab can be reopened', async () => {
  const [a, b, c] = [active().id, store.newWorkspace().tabId, store.newWorkspace().tabId]
  store.activateTab(a)
  const shell = await openShell()
  store.activateTab(c)
  store.activateTab(a)
  await store.closeTab(a)
  // The last visits were a, c, a, so c follows, not the neighbour b.
  expect(active().id).toBe(c)
  store.reopenLastClosedWorkspace()
  expect([active().id, paneIds()]).toEqual([a, [shell]])

  store.activateTab(b)
  store.cycleRecentTabs('forward')
  expect(active().id).toBe(a)
  // By last visit the order is b, a, c. Cycling keeps that order while it goes on; if each step
  // counted as a new visit, this one would lead back to b.
  store.cycleRecentTabs('forward')
  expect(active().id).toBe(c)
  store.cycleRecentTabs('backward')
  expect(active().id).toBe(a)
  // Going back follows the tabs actually shown, including those passed while cycling, and the one
  // shown before a was c.
  store.navigateBack()
  expect(active().id).toBe(c)
})

test('undo never hides running work, and skips steps that only changed the focus', async () => {
  const [a, b] = [await openShell(), await openShell()]
  await store.openGitCommitPaneInDedicatedTab('id:/p', '/p', 'Git')
  const git = active().id
  store.focusPane(store.state.tabs[0]!.id, a)
  // The commit pane is already open, so this moves the focus and creates nothing. Along with the
  // focus change before it, it must not use up an undo: the next one removes the tab itself.
  await store.openGitCommitPaneInDedicatedTab('id:/p', '/p', 'Git')
  expect(active().id).toBe(git)
  await store.undo()
  expect(store.state.tabs.map(({ id }) => id)).not.toContain(git)

  const key = getBindingRuntimeKey(store.getPaneBinding(b), b)!
  const runtime = {
    key,
    sessionKind: 'script',
    status: 'running',
    exitCode: null,
    lastExitSuccess: null,
  } as const
  store.state.scriptRuntime[key] = { ...runtime, ownerPaneId: b }
  // The next step back would close b, where a script is running. Undo leaves the layout as it is
  // and returns the ids of the panes that stand in its way.
  expect(await store.undo()).toEqual([b])
  expect(paneIds()).toEqual([a, b])
  // A command has run in this terminal. Redo could only bring back an empty one, so undo must not close it.
  store.state.scriptRuntime[key] = { ...runtime, sessionKind: 'shell', lastExitSuccess: true, ownerPaneId: b }
  expect(await store.undo()).toEqual([b])
  // Once the session has exited nothing stands in the way, so the list is empty and b is closed.
  store.state.scriptRuntime[key] = { ...runtime, status: 'exited', ownerPaneId: b }
  expect(await store.undo()).toEqual([])
  expect(paneIds()).toEqual([a])
})

test('undo never restores the tab of a removed worktree', async () => {
  const first = await openShell()
  await store.openGitWorktreePaneInDedicatedTab('id:/p', '/p', '/tree', 'Worktree')
  await store.openGitCommitPaneInDedicatedTab('id:/p', '/p', 'Git')
  store.closeDeletedGitWorktreeTabs('/tree')
  // A tab with a single pane has the terminal node itself as its root, so its binding can be read
  // without searching the tree.
  const listTabs = () => store.state.tabs.map(({ root }) => root?.kind === 'terminal' && root.binding?.kind)
  expect(listTabs()).toEqual(['shell', 'gitCommit'])
  await store.undo()
  expect(listTabs()).toEqual(['shell'])
  // The step that opened the worktree tab is passed over as well, so this undo already reaches the
  // first terminal.
  await store.undo()
  expect(paneIds()).not.toContain(first)
})

test('the shortcut that reopens tabs also reopens panes and threads', async () => {
  // Never answers, so no loaded session can change the threads during the test.
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const [pane, other] = [await openShell(), await openShell()]
  const tabId = active().id
  const threads = () => paneThreadTabs(store.getPaneBinding(pane) as AiBinding)
  store.reuseAiPaneForThread(tabId, pane, 'claude', '/p', 'p', { threadId: 't1' })
  // A second thread lets t1 be closed while the pane stays open.
  store.addAiThreadTab(tabId, pane)
  const { tabId: last } = store.newWorkspace()
  await openShell()
  await store.closeTab(last)
  store.closeAiThreadTabs(tabId, pane, ['t1'])
  expect(threads()).not.toContain('t1')
  void store.closeTabPane(tabId, other)

  // Closed in the order tab, thread, pane, and brought back in reverse, one with each use of the
  // shortcut. The tab count shows that the first two uses left the tab closed.
  store.reopenLastClosedWorkspace()
  await expect.poll(() => paneIds()).toEqual([pane, other])
  store.reopenLastClosedWorkspace()
  await expect.poll(threads).toContain('t1')
  expect(store.state.tabs).toHaveLength(1)
  store.reopenLastClosedWorkspace()
  expect(store.state.tabs).toHaveLength(2)
})

test('the shortcut reopens a closed pane once, even after other changes', async () => {
  const [pane, other] = [await openShell(), await openShell()]
  const { tabId: last } = store.newWorkspace()
  await openShell()
  await store.closeTab(last)
  void store.closeTabPane(active().id, other)
  store.renamePane(pane, 'Server')

  store.reopenLastClosedWorkspace()
  expect(paneIds()).toEqual([pane, other])
  // The title given after the closing survives, so the pane is put back into the present layout
  // and the later change isn't undone.
  expect(store.getPaneTitle(pane)).toBe('Server')
  // The pane has been used up as an entry, so the next use goes on to the tab closed before it.
  store.reopenLastClosedWorkspace()
  expect(store.state.tabs).toHaveLength(2)
})

test('an unsent prompt can be restored after its thread tab was closed', async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  const pane = await openShell()
  store.reuseAiPaneForThread(active().id, pane, 'claude', '/p', 'p', { threadId: 't1' })
  store.addAiThreadTab(active().id, pane)
  const { threadId } = store.getPaneBinding(pane) as AiBinding
  // Places the unsent text directly in the session of the thread now shown. Sessions are keyed by
  // 'ai:' and the thread id.
  store.state.aiSessions[`ai:${threadId}`] = {
    composer: { text: 'half a thought' },
    promptHistory: [],
  } as never
  store.closeAiThreadTabs(active().id, pane, [threadId!])
  expect(toasts.shown.at(-1)).toMatchObject({ title: 'Closed, not sent', description: '“half a thought”' })
  toasts.shown.at(-1)!.actions![0]!.onClick()
  await expect.poll(() => (store.getPaneBinding(pane) as AiBinding).threadId).toBe(threadId)
})

test('an unarchived thread is shown again, unless its pane was used for another thread', async () => {
  backend.answers.ensure_ai_session_view = () => new Promise(() => {})
  backend.answers.snapshot_ai_session_state = () => null
  const paneId = await openShell()
  const tabId = active().id
  const shown = () => {
    const binding = listLayoutPanes(active().root).find(({ id }) => id === paneId)?.binding
    return binding?.kind === 'ai' ? binding.threadId : null
  }
  store.reuseAiPaneForThread(tabId, paneId, 'claude', '/p', 'p', { threadId: 't1' })
  // Returns a function that shows the threads again, as unarchiving would.
  const reopen = store.closeArchivedAiThreads(['t1'])!
  expect(shown()).not.toBe('t1')
  reopen()
  expect(shown()).toBe('t1')

  const reopenBesideWords = store.closeArchivedAiThreads(['t1'])!
  const begun = shown()!
  // The thread that took the place of t1 now holds unsent words. Reopening may not discard it, so
  // both become tabs, with t1 in front.
  store.state.aiSessions[`ai:${begun}`] = {
    turns: [],
    composer: { text: 'half a thought' },
    promptHistory: [],
  } as never
  reopenBesideWords()
  expect(paneThreadTabs(store.getPaneBinding(paneId) as AiBinding)).toEqual(['t1', begun])
  expect(shown()).toBe('t1')

  const reopenLate = store.closeArchivedAiThreads(['t1', begun])!
  // Starting a thread by hand means the pane has a new use, so the late reopening leaves it alone.
  store.newAiThreadInPane(tabId, paneId)
  const later = shown()
  reopenLate()
  expect(shown()).toBe(later)
})

test.each(['addAiThreadTab', 'newAiThreadInPane'] as const)(
  'a new thread keeps neither the title of the former one nor the account chosen for it: %s',
  async start => {
    backend.answers.ensure_ai_session_view = () => new Promise(() => {})
    const paneId = await openShell()
    const tabId = active().id
    // Both the '#home' part of the provider and the title belong to t1; the thread started next
    // must have the plain provider and a default title.
    store.reuseAiPaneForThread(tabId, paneId, 'claude#home', '/p', '#3 Implement', { threadId: 't1' })
    store[start](tabId, paneId)
    expect(store.getPaneTitle(paneId)).toMatch(/^AI · /)
    expect(store.getPaneBinding(paneId)).toMatchObject({ provider: 'claude' })
  },
)

test('a closed pane is known as long as its toast offers to bring it back', async () => {
  const { listPanesToUndo } = await import('../app/undo-toasts.ts')
  const listed = () => listPanesToUndo(store.state).map(pane => pane.paneId)
  const paneId = await openShell()
  await openShell()
  await store.closeTabPane(active().id, paneId)
  expect(listed()).toEqual([paneId])
  // Undo by the store, not by the toast's button, must withdraw the offer too.
  await store.undo()
  expect(listed()).toEqual([])
})

test('a change becomes final with its toast, also if the first toast came from a component that was just closing', async () => {
  const { createUndoToastManager } = await import('../app/undo-toasts.ts')
  const { effectScope, nextTick } = await import('vue')
  const finalize = vi.fn<() => void>()
  const offer = () =>
    createUndoToastManager(store.state, useToastQueue)({ title: '', description: '', undo() {}, finalize })
  // An effect scope behaves like a component: watchers created inside it end when it is stopped.
  // If the manager watched the queue from within that scope, finalize would not run for either
  // toast.
  const component = effectScope()
  component.run(offer)
  component.stop()
  offer()
  // remove() assigns a new array, so looping over the one read at the start skips nothing.
  for (const { id } of useToastQueue().toasts.value) useToastQueue().remove(id)
  // Lets Vue run the watchers of the queue before the calls are counted, one for each offer.
  await nextTick()
  expect(finalize).toHaveBeenCalledTimes(2)
})

test('undo triggers the action of a visible toast, unless something was changed after it', async () => {
  const [undo, finalize] = [vi.fn<() => void>(), vi.fn<() => void>()]
  // Imported here, because each test page has its own instance of the modules.
  const { createUndoToastManager } = await import('../app/undo-toasts.ts')
  const offer = () =>
    createUndoToastManager(store.state, useToastQueue)({ title: 'Archived', description: '', undo, finalize })
  await openShell()
  const before = paneIds()
  // The toast is newer than the terminal, so undo runs its action and the terminal stays.
  offer()
  await store.undo()
  expect(undo).toHaveBeenCalledOnce()
  expect(paneIds()).toEqual(before)

  offer()
  // Now the terminal is newer than the toast. Undo closes it, and the action has still been called
  // just once.
  await openShell()
  await store.undo()
  expect(undo).toHaveBeenCalledOnce()
  expect(paneIds()).toEqual(before)
})
