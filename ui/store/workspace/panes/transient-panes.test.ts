/*
 * Checks how panes appear in front of the tabs: as glances, which can be promoted to tabs, and as
 * overlays, which cover a host pane. Each test gets a new page on a fake backend with one project
 * and three scripts. The tests call the store as the interface would and compare the glances,
 * overlays, active tab and focused transient tab in its state. The steps within a test build on
 * each other, so their order matters.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { FakeBackend } from '../../app/fake-adapter.ts'
import type { Velmora } from '../../store-slices.ts'
import type * as Intent from './glance-intent.ts'

let store: Velmora
let intent: typeof Intent
let registry: ReturnType<(typeof import('../routing/open-handler-registry.ts'))['useOpenHandlerRegistry']>
const scripts = ['a', 'b', 'c'].map(id => ({ id, label: id, command: 'vite', cwd: '/p' }))
const project = {
  id: 'p',
  name: 'Shop',
  path: '/p',
  scriptGroups: [{ id: 'g', label: 'root', path: '/p', scripts }],
} as unknown as Project

beforeEach(async () => {
  const backend = new FakeBackend()
  backend.setProjects([project])
  store = await backend.openPage()
  await store.init()
  // The imports of this module at the top are types only, so its code is first requested here,
  // after the page has opened.
  intent = await import('./glance-intent.ts')
  registry = (await import('../routing/open-handler-registry.ts')).useOpenHandlerRegistry()
})
const glance = (scriptId: string) =>
  intent.withGlanceIntent('modifier', () => store.openScriptInDedicatedTab(scriptId))
/**
 * Lists glances by the script in their first pane, in the order of the state, so the expectations
 * can be written as letters.
 */
const shownScripts = () =>
  store.state.glances.map(({ tab }) => store.getPaneScriptId(listLayoutPanes(tab.root)[0]!.id))

test('a glance changes no tab until it is promoted, to a new tab or to the one it was opened from', async () => {
  const before = JSON.stringify(store.state.tabs)
  const origin = store.state.activeTabId
  const [a, b] = [await glance('a'), await glance('b')]
  await glance('c')
  // Tabs are compared as JSON, so a change anywhere inside them would be noticed, and not only a
  // new tab.
  expect(JSON.stringify(store.state.tabs)).toBe(before)
  void store.closeTabPane(b!.tabId, b!.paneId)
  expect(shownScripts()).toEqual(['a', 'c'])
  // Activating the glance of a also closes c, which was opened after it.
  store.activateTab(a!.tabId)
  expect([shownScripts(), store.state.focusedTransientTabId]).toEqual([['a'], a!.tabId])

  // Another tab is now active. The promotion must still go to the tab where the glance began, and
  // make that one active again.
  const other = store.newWorkspace().tabId
  store.state.settings.glancePromoteTarget = 'currentWorkspace'
  expect(store.promoteGlance()).toEqual({ tabId: origin, paneId: a!.paneId })
  expect([store.state.glances.length, store.state.activeTabId]).toEqual([0, origin])
  store.activateTab(other)
  store.state.settings.glancePromoteTarget = 'newWorkspace'
  await glance('b')
  const tabs = store.state.tabs.length
  store.promoteGlance()
  expect(store.state.tabs).toHaveLength(tabs + 1)
})

test.each<[string, () => unknown]>([
  ['a new tab', () => store.newWorkspace()],
  ['a terminal', () => store.newTerminalInActiveTab()],
  ['another tab', () => store.cycleRecentTabs('forward')],
])('opening %s with a shortcut closes the glances, as they would cover it', async (_, go) => {
  // A second tab is needed so that cycling has somewhere to go.
  store.newWorkspace()
  await glance('a')
  await new Promise(resolve => setTimeout(resolve))
  // Marks what follows as the result of a command. The first test leaves this out, and there the
  // glance survives a new workspace.
  intent.noteCommandActivation()
  await go()
  expect([store.state.glances, store.state.focusedTransientTabId]).toEqual([[], null])
})

test('with glances by default, commands for a new tab still open one', async () => {
  // Reduces the result to how the pane was opened, since that is all that differs between the
  // cases.
  const open = (kind: Intent.GlanceIntent, openScript: (id: string) => Promise<{ via: string } | null>) =>
    intent.withGlanceIntent(kind, () => openScript('a')).then(opened => opened?.via)
  // The default intent makes a glance of a script in a dedicated tab, but leaves an explicit new
  // tab alone. The modifier makes a glance of both, and without an intent a tab is created.
  expect(await open('default', store.openScriptInDedicatedTab)).toBe('glance')
  expect(await open('default', store.openScriptInNewTab)).toBe('created')
  expect(await open('modifier', store.openScriptInNewTab)).toBe('glance')
  expect(await store.openScriptInDedicatedTab('b')).toMatchObject({ via: 'created' })
})

test('a task opened from the board in front is an overlay, which moves and closes with the board', async () => {
  const board = (await store.openTaskBoardPane('p'))!
  // A copy that the test changes by hand when the board moves, since the host reads its tab from
  // here.
  const address = { ...board }
  const remove = registry.registerOpenHost({
    hostId: 'taskBoard',
    label: 'Tasks',
    // A getter, so that the host reports the new tab after the move without being registered
    // again.
    get tabId() {
      return address.tabId
    },
    paneId: board.paneId,
    // Only tasks may cover the board; for other kinds the host declines with null.
    canHost: ({ binding }) => (binding.kind === 'task' ? 'cover' : null),
  })
  const first = await store.openTaskPane('p', 't1')
  expect(first).toMatchObject({ via: 'paneOverlay', created: true })
  expect(store.state.focusedTransientTabId).toBe(first!.tabId)
  // The task already covers the board, so another task couldn't be shown there. But the same task is found again.
  const source = { tabId: board.tabId, paneId: board.paneId }
  expect(await store.openTaskPane('p', 't1', { source })).toMatchObject({ ...first, created: false })
  // The focus returns to the board, for example when the inbox closes. It must go to the task above the board.
  store.requestPaneFocus(board.paneId)
  expect(store.state.paneFocusRequest?.paneId).toBe(first!.paneId)

  // An empty tab to switch to, in which neither the board nor its overlay is visible.
  const empty = store.newWorkspace().tabId
  const { tabId, paneId } = first!
  // The task is only visible in the tab of its board, so that tab must be activated.
  for (const goThere of [() => store.activateTab(tabId), () => store.focusPane(tabId, paneId)]) {
    goThere()
    expect([store.state.activeTabId, store.state.focusedTransientTabId]).toEqual([board.tabId, tabId])
    expect(store.visiblePaneIds.value).toContain(paneId)
    store.activateTab(empty)
    expect(store.visiblePaneIds.value).not.toContain(paneId)
    // Commands act in the project of the pane in front, and not in that of the task.
    expect(store.state.focusedTransientTabId).toBeNull()
  }
  // The empty tab is active here and the first task still covers the board, so the second task
  // gets a pane of its own.
  const second = await store.openTaskPane('p', 't2')
  expect(second).toMatchObject({ via: 'created' })
  const tab = second!.tabId
  store.movePaneToTab(board.tabId, board.paneId, tab)
  address.tabId = tab
  // Gives reactions to the move a chance to run before the overlay's way back is checked.
  await Promise.resolve()
  expect(store.state.paneOverlays[0]).toMatchObject({ returnTo: { tabId: tab, paneId: board.paneId } })
  // Expanding keeps the pane, so its id stays the same. It also frees the board, which can then be
  // covered by t3.
  expect(store.expandPaneOverlay(first!.tabId)).toMatchObject({ paneId: first!.paneId })

  store.activateTab(tab)
  await store.openTaskPane('p', 't3')
  expect(store.state.paneOverlays).toHaveLength(1)
  // Opening the board closes the task that covers it.
  expect(await store.openTaskBoardPane('p')).toMatchObject({ paneId: board.paneId, created: false })
  expect([store.state.paneOverlays.length, store.activePaneId.value]).toEqual([0, board.paneId])
  await store.openTaskPane('p', 't3')
  // With the board gone the overlay has no host left, so it must close too and give up the focus.
  void store.closeTabPane(tab, board.paneId, { undoToast: false })
  await Promise.resolve()
  expect([store.state.paneOverlays.length, store.state.focusedTransientTabId]).toEqual([0, null])
  remove()
})
