/*
 * Checks how projects are added, moved and removed, and how changes reported by the backend reach
 * the page. Before each test a new fake backend opens a page and the store is initialised; the
 * test then overrides single answers or emits events. Results are read from returned values, from
 * the state and from the number of calls per command. Effects of events are polled, because
 * emitting one doesn't wait for its handlers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { createBoundLeaf, createSplitNode, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { GitCommitBinding } from '@shared/workspace/pane-binding-types.ts'
import { FakeBackend } from '../../app/fake-adapter.ts'
import type { Velmora } from '../../store-slices.ts'

/**
 * Created with `vi.hoisted`, because the mock below is moved above ordinary constants. The list is
 * shared by the whole file and never emptied, so the test that reads it by index relies on no
 * earlier toast.
 */
const toasts = vi.hoisted((): { title: string; actions?: { onClick: () => void }[] }[] => [])
vi.mock('@/platform/toast-queue.ts', () => ({
  useToastQueue: () => ({ add: (toast: never) => toasts.push(toast) }),
}))

const SETUP = [
  { id: 'install', label: 'npm install', reason: '', command: 'npm install', cwd: '/shop' },
  { id: 'build', label: 'npm run build', reason: '', command: 'npm run build', cwd: '/shop' },
]
let backend: FakeBackend
let store: Velmora
beforeEach(async () => {
  vi.useFakeTimers()
  backend = new FakeBackend()
  store = await backend.openPage()
  await store.init()
})
afterEach(() => void vi.useRealTimers())
/**
 * Returns an answer that throws once the command is called, not when the test sets it.
 */
const fail = (message: string) => () => {
  throw new Error(message)
}

test('a new folder is scanned and its setup is suggested; a known project is only found', async () => {
  // No folder has been picked yet, so the dialog counts as cancelled.
  expect(await store.addProjectFromDialog()).toEqual({ kind: 'cancelled' })
  backend.pickedFolder = '/shop'
  backend.answers.analyze_project_setup = () => SETUP
  // An earlier error is still shown. It must not be mistaken for an error of this call.
  store.state.error = 'Something else failed.'
  expect(await store.addProjectFromDialog()).toEqual({ kind: 'added', projectId: 'id:/shop' })
  expect(store.state.error).toBe('Something else failed.')
  expect(store.state.projectSetup).toMatchObject({ open: true, source: 'folder' })

  // Both commands are selected at first. Without 'install', only 'build' may reach `run`.
  store.toggleProjectSetupCommand('install', false)
  const run = vi.fn(async () => {})
  await store.confirmProjectSetup(run)
  expect(run.mock.calls).toEqual([[SETUP[1]]])
  expect(store.state.projectSetup.open).toBe(false)

  // The folder is already registered, so it is neither scanned nor analysed again, and the count
  // below stays at 1.
  expect(await store.addProjectFromDialog()).toEqual({ kind: 'existing', projectId: 'id:/shop' })
  expect(backend.countCalls('scan_project')).toBe(1)
})

test('an error before the project exists is returned to the dialog, a later one is shown in the window', async () => {
  backend.pickedFolder = '/shop'
  // Kept so that the second half of the test can register the folder normally and fail only in the
  // scan.
  const { add_project } = backend.answers
  backend.answers.add_project = fail('There is no folder /shop.')
  expect(await store.addProjectFromDialog()).toEqual({ kind: 'failed', message: 'There is no folder /shop.' })
  // The project didn't exist yet, so the message is only in the result and not in the state.
  expect(store.state.error).toBe('')
  backend.answers.add_project = add_project!
  backend.answers.scan_project = fail('Cannot read package.json.')
  expect(await store.addProjectFromDialog()).toMatchObject({ kind: 'failed' })
  expect(store.state.error).toBe('Cannot read package.json.')
  // The mark for a running scan has to go even when the scan fails.
  expect(store.state.scanningProjectIds.size).toBe(0)
})

test('adds each path once, even if others fail', async () => {
  // The second pair of parentheses calls the failing answer, so the error is thrown right here.
  backend.answers.add_project = ({ path }: { path: string }) =>
    path === '/bad' ? fail('No such folder.')() : backend.addProject(path)
  // '/a' is given twice but listed once, and '/b' is still added after '/bad' has failed.
  expect(await store.addProjectPaths(['/a', '/bad', '/a', '/b'])).toEqual({
    added: ['id:/a', 'id:/b'],
    failed: [{ path: '/bad', message: 'No such folder.' }],
  })
})

test('asks for a path where the system has no folder dialog', async () => {
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  const { setPathPresenter } = await import('./project-folders.ts')
  // The message doesn't contain the error's name. It is found because converting the error to text
  // gives 'DialogUnavailableError: install one'.
  const missing = Object.assign(new Error('install one'), { name: 'DialogUnavailableError' })
  getActivePlatformAdapter().dialog.openFolder = () => Promise.reject(missing)
  setPathPresenter(async () => '/typed')
  expect(await store.addProjectFromDialog()).toEqual({ kind: 'added', projectId: 'id:/typed' })
})

test("the page's own panes, drafts and names get the new path of a moved folder", async () => {
  await store.addProjectPaths(['/shop', '/shop/web'])
  const { state } = store
  const binding = (cwd: string) => ({ kind: 'gitCommit', projectId: 'id:/shop', cwd, label: '' }) as const
  // The first folder lies in the moved project. The second belongs to a project of its own, and
  // the third merely begins with the same letters, so both have to stay.
  const panes = ['/shop/src', '/shop/web', '/shopping'].map(cwd => createBoundLeaf(binding(cwd)))
  const [one, two, three] = panes as [LayoutLeaf, LayoutLeaf, LayoutLeaf]
  state.tabs[0]!.root = createSplitNode('horizontal', one, createSplitNode('vertical', two, three))
  state.git.commitMessageDrafts = { '/shop': 'Round prices' }
  backend.pickedFolder = '/store'
  backend.answers.get_nearest_existing_folder = () => '/'
  // '/shop/web' is mapped to itself, which says that it doesn't move along with '/shop'.
  backend.answers.relocate_project = () => ({
    projects: [{ id: 'id:/shop', name: 'store', path: '/store', scriptGroups: [] }],
    moves: { '/shop': '/store', '/shop/web': '/shop/web' },
  })
  expect(await store.relocateProject('id:/shop')).toEqual({ ok: true, path: '/store' })
  const folders = listLayoutPanes(state.tabs[0]!.root).map(pane => (pane.binding as GitCommitBinding).cwd)
  expect(folders).toEqual(['/store/src', '/shop/web', '/shopping'])
  expect(state.git.commitMessageDrafts).toEqual({ '/store': 'Round prices' })
})

test('what a former project left behind replaces the new project once the person wants that', async () => {
  await store.addProjectPaths(['/new/shop'])
  const former: Project = { id: 'former', name: 'shop', path: '/old/shop', scriptGroups: [] }
  // The order names only the former project, so the one just added for the same folder has to
  // disappear.
  backend.answers.relocate_project = ({ path }: { path: string }) => ({
    projects: [{ ...former, path }],
    order: { projects: ['former'] },
  })
  backend.emit('projects:former-found', { former, path: '/new/shop' })
  await expect.poll(() => toasts).toMatchObject([{ title: 'Tasks and scripts of shop found' }])
  // The event alone only makes an offer. Nothing is moved until the button of the toast is
  // clicked.
  expect(backend.countCalls('relocate_project')).toBe(0)
  toasts[0]!.actions![0]!.onClick()
  await expect.poll(() => toasts[1]).toMatchObject({ title: 'shop found' })
  expect(store.state.data.projects).toMatchObject([{ id: 'former', path: '/new/shop' }])
})

test('removes a project only after confirmation, with its tabs, panes and stored state', async () => {
  const { setConfirmationPresenter } = await import('../../app/confirmation.ts')
  await store.addProjectPaths(['/a', '/b'])
  store.state.explorer.expandedListIds = ['id:/a', 'id:/b']
  store.openProjectAppearance('id:/a')
  const lost = { kind: 'unresolvedBinding', originalKind: 'script', hint: {} } as const
  // The first tab holds a placeholder pane of each project, so it must survive with one pane,
  // while the shell's tab, opened below, belongs to '/a' alone and must close.
  const panes = ['id:/a', 'id:/b'].map(projectId => createBoundLeaf({ ...lost, projectId }))
  store.state.tabs[0]!.root = createSplitNode('vertical', panes[0]!, panes[1]!)
  const mixedTabId = store.state.tabs[0]!.id
  const [{ id: projectId, name: label, path: cwd }] = store.state.data.projects as [Project]
  await store.openShellInDedicatedTab({ scope: 'project', projectId, label, cwd, groupId: null })
  // A refusal must not send the command. The same call is then repeated with consent.
  setConfirmationPresenter(async () => false)
  await store.removeProject('id:/a')
  expect(backend.countCalls('remove_project')).toBe(0)
  setConfirmationPresenter(async () => true)
  await store.removeProject('id:/a')
  expect(store.state.explorer).toMatchObject({ projectOrder: ['id:/b'], expandedListIds: ['id:/b'] })
  expect(store.state.projectAppearanceOpen).toBe(false)
  // One tab is left, and its root is now the pane of '/b' itself, without the split around it.
  expect(store.state.tabs.map(({ id, root }) => [id, root?.id])).toEqual([[mixedTabId, panes[1]!.id]])
})

test('changes from another device are applied, and a removed project closes its tabs', async () => {
  await store.addProjectPaths(['/a', '/b'])
  const [{ id: projectId, name: label, path: cwd }, other] = store.state.data.projects as [Project, Project]
  await store.openShellInDedicatedTab({ scope: 'project', projectId, label, cwd, groupId: null })
  // An empty list in a change means that nothing in it changed, not that everything was removed.
  // Removals follow from `order`.
  const nothing = { projects: [], dashboards: [], automations: [], libraryItems: [], templates: [] }
  const automation = {
    id: 'new',
    name: 'Test',
    projectId: other.id,
    enabled: true,
    graph: { nodes: [], edges: [] },
  }
  backend.emit('app-data:changed', { ...nothing, automations: [automation], order: { automations: ['new'] } })
  expect(store.state.data.automations).toMatchObject([{ name: 'Test' }])
  // '/a' isn't in this order, so it is removed. No order is given for automations, so the one
  // added above stays.
  backend.emit('app-data:changed', { ...nothing, order: { projects: [other.id] } })
  await expect.poll(() => store.state.tabs.filter(({ root }) => root)).toEqual([])
  expect(store.state.data.projects).toEqual([other])
  expect(store.state.data.automations).toHaveLength(1)
})

test('the confirmation names running agents, and the project stays if one cannot be stopped', async () => {
  const { setConfirmationPresenter } = await import('../../app/confirmation.ts')
  await store.addProjectPaths(['/a', '/b'])
  const workIn = (cwd: string) => ({ key: cwd, label: `Work in ${cwd}`, cwd, kind: 'aiThread', live: true })
  // Both projects have running work, but the dialog for '/a' may name only its own.
  backend.answers.list_activity = () =>
    ['/a', '/b'].map(cwd => ({ ...workIn(cwd), stop: 'aiTurn', threadId: cwd, displayStatus: 'running' }))
  backend.answers.stop_ai_session_thread = fail('The agent does not answer.')
  const described: (string | undefined)[] = []
  // `push` returns the new length, which is above 0, so this records the description and also
  // confirms.
  setConfirmationPresenter(async ({ description }) => described.push(description) > 0)
  await store.removeProject('id:/a')
  expect(described).toEqual([expect.stringContaining('Still running: Work in /a. Unless')])
  // The agent could not be stopped, so the command to remove the project must not have been sent.
  expect([backend.countCalls('remove_project'), store.state.error]).toEqual([0, 'The agent does not answer.'])
})

test('missing folders reported during a check override its result', async () => {
  const { createFolderWatch } = await import('./project-folders.ts')
  const release = backend.hold('check_project_folders')
  const checked = createFolderWatch(store.state).checkProjectFolders()
  // Arrives while the check is still waiting for its reply. The reply comes later but is older in
  // content, so it must be dropped.
  backend.emit('projects:folders', ['gone'])
  release()
  await checked
  expect(store.state.missingProjectIds).toEqual(['gone'])
})
