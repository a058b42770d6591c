import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import {
  createBrowserBinding,
  createGitCommitBinding,
  createProjectShellBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { buildUiState } from '@/model/app/ui-state.ts'
import { FakeBackend } from '../../app/fake-adapter.ts'
import type { Velmora } from '../../store-slices.ts'
import { listTabs } from './describe-tab.ts'

vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  return { useToastQueue: () => ({ toasts: ref([]), add: () => {}, remove: () => {} }) }
})

const [SHOP, BLOG] = ['id:/shop', 'id:/blog']
let store: Velmora
let backend: FakeBackend

beforeEach(async () => {
  backend = new FakeBackend()
  backend.answers.ensure_terminal_pane = () => ({ key: 'k', sessionId: 's', epoch: 1, stateSeq: 1 })
  backend.answers.drop_terminal_pane = () => undefined
  backend.addProject('/shop')
  backend.addProject('/blog')
  store = await backend.openPage()
  await store.init()
})

const shown = () => store.visibleTabs.value.map(({ id }) => id)
const openShell = async (projectId: string) =>
  (await store.openShellInNewTab({
    scope: 'project',
    groupId: null,
    label: 'Terminal',
    projectId,
    cwd: projectId.slice(3),
  }))!.tabId

test('a space shows its own tabs, creates one if it has none, and returns to the last used one', async () => {
  const { state } = store
  const first = state.activeTabId
  const [shop, blog] = [await openShell(SHOP), await openShell(BLOG)]
  store.openSpace(SHOP)
  expect([shown(), state.activeTabId]).toEqual([[shop], shop])
  const { tabId: second } = store.newWorkspace()
  expect(shown()).toEqual([shop, second])

  // Activating a tab of another project also shows the other tabs of that project, and offers a way back.
  store.activateTab(blog)
  expect([store.activeSpace.value, shown(), store.lastAutoSwitchFrom.value]).toEqual([BLOG, [blog], SHOP])
  const { tabId: another } = store.newWorkspace()
  store.navigateBack()
  expect([state.activeTabId, store.lastAutoSwitchFrom.value]).toEqual([blog, SHOP])
  await store.closeTabsBatch([another])
  store.navigateBack()
  expect([store.activeSpace.value, state.activeTabId, store.lastAutoSwitchFrom.value]).toEqual([
    SHOP,
    second,
    null,
  ])
  store.openSpace(null)
  expect(shown()).toEqual([first, shop, blog, second])
  // The active tab belongs to the project whose tabs are shown now, so it stays active.
  store.activateTab(shop)
  store.openSpace(SHOP)
  expect(state.activeTabId).toBe(shop)

  await store.closeTabsBatch([blog])
  store.openSpace(BLOG)
  expect(shown()).toEqual([state.activeTabId])
  expect(store.activeTab.value).toMatchObject({ root: null, spaceProjectId: BLOG })
  await store.newTerminalInActiveTab()
  expect(store.getPaneBinding(store.activePaneId.value!)).toMatchObject({ projectId: BLOG, cwd: '/blog' })
  store.openSpace('unknown')
  expect(store.activeSpace.value).toBe(BLOG)
})

test('opening a project activates its last tab, and focuses its pane in a tab of several projects', async () => {
  const { state } = store
  const own = await openShell(BLOG)
  const both = await openShell(SHOP)
  const shell = createProjectShellBinding(store.getProjectById(BLOG)!)
  const { paneId } = (await store.openPane({ binding: shell, placement: { mode: 'activeTab' } }))!
  const inUse = () => store.getProjectForBinding(store.getPaneBinding(store.activePaneId.value!))?.id
  store.openSpace(BLOG)
  store.activateTab(own)
  store.openSpace(SHOP)
  store.focusPane(both, paneId)
  expect([state.activeTabId, inUse()]).toEqual([both, BLOG])
  store.openSpace(BLOG)
  expect(state.activeTabId).toBe(own)
  store.openSpace(SHOP)
  expect([state.activeTabId, inUse()]).toEqual([both, SHOP])
})

test('opening a project activates its last tab, even if that was used in the space of all projects', async () => {
  const { state } = store
  const [, second, blog] = [await openShell(SHOP), await openShell(SHOP), await openShell(BLOG)]
  await openShell(SHOP)
  store.activateTab(second)
  store.activateTab(blog)
  store.openSpace(SHOP)
  expect(state.activeTabId).toBe(second)
})

test('a new project is opened with a way back, but not from the space of all projects', async () => {
  const shop = await openShell(SHOP)
  expect(store.showNewProjects([BLOG])).toEqual({ isOpened: false })
  expect([store.activeSpace.value, store.state.activeTabId]).toEqual([null, shop])

  store.openSpace(SHOP)
  expect(store.showNewProjects([BLOG])).toEqual({ isOpened: true })
  expect([store.activeSpace.value, store.lastAutoSwitchFrom.value]).toEqual([BLOG, SHOP])
})

test('a space without tabs gets the default template, unless a pane was opened meanwhile', async () => {
  const { state } = store
  const root = createBoundLeaf(null)
  const template = { name: 'Start', icon: null, description: null, createdAt: '', updatedAt: '' }
  state.data.templates = [{ ...template, id: 'start', root }]
  state.data.defaultTemplateId = 'start'
  let answer = (): void => {}
  backend.answers.apply_workspace_template = () =>
    new Promise(resolve => (answer = () => resolve({ root, workspaceName: 'Start' })))

  store.openSpace(SHOP)
  expect(store.activeTab.value).toMatchObject({ root: null, spaceProjectId: SHOP })
  answer()
  await expect.poll(() => store.activeTab.value!.root).toMatchObject({ kind: 'terminal' })
  expect(shown()).toHaveLength(1)

  state.settings.defaultWorkspaceTemplateBehavior = 'disabled'
  store.openSpace(BLOG)
  await store.newTerminalInActiveTab()
  const own = store.activeTab.value!.root
  answer()
  await new Promise(resolve => setTimeout(resolve))
  expect([shown().length, store.activeTab.value!.root]).toEqual([1, own])
})

test('closing tabs stays within the space, which always keeps one', async () => {
  const { state } = store
  const [shop, blog] = [await openShell(SHOP), await openShell(BLOG)]
  store.openSpace(SHOP)
  await store.closeTab(shop)
  expect(store.activeSpace.value).toBe(SHOP)
  expect(shown()).toEqual([state.activeTabId])
  const empty = state.activeTabId
  await store.closeTab(empty)
  expect(state.activeTabId).toBe(empty)
  store.newWorkspace()
  await store.closeOtherTabs(state.activeTabId)
  expect(state.tabs.map(({ id }) => id)).toContain(blog)
  await store.undo()
  store.reopenClosedWorkspace(shop)
  expect([store.activeSpace.value, state.activeTabId]).toEqual([SHOP, shop])
})

test('a tab that is moved to another space leaves this one', async () => {
  const { state } = store
  const [shop, other] = [await openShell(SHOP), await openShell(SHOP)]
  store.openSpace(SHOP)
  store.activateTab(shop)
  store.setTabSpace(shop, BLOG)
  expect([shown(), state.activeTabId]).toEqual([[other], other])
  store.setTabSpace(other, 'unknown')
  expect(shown()).toEqual([other])
  store.setTabSpace(other, BLOG)
  expect([store.activeSpace.value, shown().length, state.activeTabId === other]).toEqual([SHOP, 1, false])
})

test('the active tab stays visible when its panes or the setting change, but is closed with its project', async () => {
  const { state } = store
  const shop = await openShell(SHOP)
  const server = store.activePaneId.value!
  await store.openPane({ binding: createBrowserBinding('web'), placement: { mode: 'activeTab' } })
  const blog = await openShell(BLOG)
  store.openSpace(SHOP)
  store.focusPane(shop, server)
  await nextTick()
  void store.closeTabPane(shop, server, { undoToast: false })
  await nextTick()
  expect([store.activeSpace.value, shown(), state.activeTabId]).toEqual([SHOP, [shop], shop])

  state.settings.spacesFilterTabs = false
  await nextTick()
  store.activateTab(blog)
  expect(store.activeSpace.value).toBe(SHOP)
  state.settings.spacesFilterTabs = true
  await nextTick()
  expect([store.activeSpace.value, state.activeTabId]).toEqual([SHOP, shop])

  // If a change in the tabs of another project is undone, these tabs are shown.
  store.activateTab(blog)
  store.splitTabPane(blog, store.activePaneId.value!, 'vertical')
  store.openSpace(SHOP)
  await store.undo()
  await nextTick()
  expect([store.activeSpace.value, state.activeTabId]).toEqual([BLOG, blog])

  const { setConfirmationPresenter } = await import('../../app/confirmation.ts')
  setConfirmationPresenter(async () => true)
  await store.removeProject(BLOG)
  expect(store.activeSpace.value).toBeNull()
  expect([shown().includes(shop), shown().includes(blog)]).toEqual([true, false])
  // Undo must not restore tabs of the removed project.
  await store.undo()
  expect([shown().includes(shop), shown().includes(blog)]).toEqual([true, false])
})

test('the rail has the order of the explorer, and a hidden project keeps its place', () => {
  const names = () => store.spaceProjects.value.map(({ id }) => id)
  store.reorderProjects(BLOG, SHOP, 'before')
  expect(names()).toEqual([BLOG, SHOP])
  store.setSpaceHidden(BLOG, true)
  expect(names()).toEqual([SHOP])
  store.setSpaceHidden(BLOG, false)
  expect(names()).toEqual([BLOG, SHOP])
})

test('a project that is being cloned has a space, which becomes its own or is removed completely', async () => {
  const { state } = store
  store.openSpace(SHOP)
  const before = state.activeTabId
  const lost = store.createPendingProject('lost', 'https://example.com/lost.git')
  await nextTick()
  expect(shown()).toEqual([state.activeTabId])
  expect(state.activeTabId).not.toBe(before)
  const { tabs, activeTabId, projectSpaces } = buildUiState(state).workspace as unknown as typeof state
  expect([activeTabId, projectSpaces.active]).toEqual([before, SHOP])
  expect(tabs.some(({ spaceProjectId }) => spaceProjectId === lost)).toBe(false)
  store.discardPendingProject(lost)
  await nextTick()
  expect([store.activeSpace.value, state.activeTabId]).toEqual([SHOP, before])

  const key = store.createPendingProject('blog', 'https://example.com/blog.git')
  const own = state.activeTabId
  store.resolvePendingProject(key, BLOG)
  await nextTick()
  expect([store.activeSpace.value, state.activeTabId, shown()]).toEqual([BLOG, own, [own]])
  expect(state.pendingProjects).toEqual([])

  // If the window is closed while a project is being cloned, the panes that were opened for it are stored.
  store.createPendingProject('large', 'https://example.com/large.git')
  await store.newTerminalInActiveTab()
  expect(buildUiState(state).workspace.tabs.map(({ id }) => id)).toContain(state.activeTabId)
})

test('tabs in a list have distinct descriptions, and those of other spaces name their project', async () => {
  store.openSpace(SHOP)
  const [first] = shown()
  for (const name of ['shop', 'blog', 'blog']) {
    const binding = createGitCommitBinding(`id:/${name}`, `/${name}`, `Git · ${name}`)
    await store.openPane({ binding, placement: { mode: 'newTab' } })
  }
  store.activateTab(first!)
  const blog = listTabs(store).filter(({ label }) => label === 'Git · /blog')
  expect(blog.map(({ description }) => description)).toEqual(['/blog: tab 1', '/blog: tab 2'])
  const own = listTabs(store).filter(({ id }) => shown().includes(id))
  expect(own.map(({ description }) => description)).toEqual([undefined, undefined])
})
