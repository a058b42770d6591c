/*
 * Tests templates through the whole store, with a fake backend whose answers are set per test.
 * Before each test, a new backend and page are made with one project, "p", and one template, "t",
 * which is also the default. The tests then act through the store or the buttons of a toast, and
 * check the panes of the active tab or the stored data. Where an action goes on in the background,
 * `expect.poll` waits for its result.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type App, ref } from 'vue'
import type { AppData, Project, WorkspaceTemplate } from '@shared/contract/workspace.ts'
import { createBoundLeaf, createSplitNode, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { createAiBinding, createScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { FakeBackend } from '../../app/fake-adapter.ts'
import type { Velmora } from '../../store-slices.ts'

// Vitest moves this call above the imports, so the store gets the replacement from the start.
vi.mock('@nuxt/ui/composables', () => ({ useToast: () => ({ toasts: ref([]) }) }))

let backend: FakeBackend
let store: Velmora
const scripts = [{ id: 's', label: 'dev', command: 'vite', cwd: '/p' }]
const project = {
  id: 'p',
  name: 'Shop',
  path: '/p',
  scriptGroups: [{ id: 'g', label: 'root', path: '/p', scripts }],
} as unknown as Project
/**
 * The template has a single pane without a binding. Its id is the one that the backend data below
 * names as the default.
 */
const template: WorkspaceTemplate = {
  id: 't',
  name: 'Mine',
  icon: null,
  description: null,
  root: createBoundLeaf(),
  createdAt: '',
  updatedAt: '',
}

beforeEach(async () => {
  backend = new FakeBackend()
  backend.answers.get_default_workspace_template_candidate = () => ({ template, projectId: 'p' })
  // Answers like a template with one further pane: the dropped pane comes first and keeps its id,
  // with an empty pane beside it. This is why the tests below expect two panes after one script
  // was opened.
  backend.answers.apply_workspace_template_to_pane = (asked: {
    droppedBinding: PaneBinding
    paneId: string
  }) => ({
    root: createSplitNode(
      'horizontal',
      { ...createBoundLeaf(asked.droppedBinding), id: asked.paneId },
      createBoundLeaf(),
    ),
    paneId: asked.paneId,
  })
  // The stored data has to be in place before `store.init()` below, so that the store starts with
  // it.
  backend.stored.data = {
    ...backend.stored.data,
    projects: [project],
    templates: [template],
    defaultTemplateId: 't',
  }
  store = await backend.openPage()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue({ runWithContext: (run: () => unknown) => run() } as App)
  await store.init()
})
const panes = (): LayoutLeaf[] => listLayoutPanes(store.activeTab.value!.root)
/**
 * Presses a button of the newest toast and waits for its handler. It throws if there is no toast
 * or no button with that label.
 */
async function press(label: string): Promise<void> {
  const { useToastQueue } = await import('@/platform/toast-queue.ts')
  const action = useToastQueue()
    .toasts.value.at(-1)!
    .actions!.find(known => known.label === label)!
  await (action.onClick as (event?: unknown) => unknown)()
}

test('the default template is applied around the first pane of a tab, and can be undone until panes are added', async () => {
  // Both calls open the same script at the same time. They must end in the same pane, so the
  // second of the two panes comes from the template and not from the second call.
  const [first, second] = await Promise.all([
    store.openScriptInDedicatedTab('s'),
    store.openScriptInDedicatedTab('s'),
  ])
  expect([second!.paneId, panes().length]).toEqual([first!.paneId, 2])
  // Cancelling takes the template's pane away again but leaves the script in its pane.
  await press('Cancel')
  expect(panes()).toMatchObject([{ id: first!.paneId, binding: { kind: 'script' } }])
  // Undoing the cancellation brings the template's pane back, which makes two panes again.
  await store.undo()
  expect(panes()).toHaveLength(2)
  // The split adds a third pane. From then on, cancelling must not remove anything, since the user
  // has changed the layout.
  store.splitTabPane(store.state.activeTabId, first!.paneId, 'vertical')
  await press('Cancel')
  expect(panes()).toHaveLength(3)
})

test('two panes that are dropped at once on an empty tab both open', async () => {
  const { tabId } = store.newWorkspace()
  const drop = (scriptId: string) =>
    store.dropScriptOnTab(tabId, null, 'center', createScriptBinding(scriptId))
  drop('s')
  drop('other')
  // Both requests have to be sent before the panes are checked, so that the test covers answers
  // that overlap.
  await expect.poll(() => backend.countCalls('apply_workspace_template_to_pane')).toBe(2)
  const shown = () => panes().flatMap(({ binding }) => (binding?.kind === 'script' ? binding.scriptId : []))
  // The ids are sorted because the order of the two panes isn't part of what is tested.
  await expect.poll(() => shown().toSorted()).toEqual(['other', 's'])
})

test('a template applied later from its toast keeps the current title of the pane', async () => {
  // With this setting, the template waits for the button of its toast. This leaves time to rename
  // the pane before the template is applied.
  store.state.settings.defaultWorkspaceTemplateBehavior = 'confirmToast'
  const { paneId } = (await store.openScriptInDedicatedTab('s'))!
  store.renamePane(paneId, 'Server')
  await press('Apply')
  await expect.poll(panes).toHaveLength(2)
  // The pane keeps its id and the title that it got after the toast appeared.
  expect(panes()[0]).toMatchObject({ id: paneId, titleOverride: 'Server' })
})

test('AI panes of a template without a specific agent use the preferred one', async () => {
  // The preferred agent is read from the local storage, so the replacement has to be there before
  // the template is opened.
  vi.stubGlobal('localStorage', { getItem: () => '{"provider":"own-agent"}', setItem: () => {} })
  // The first pane follows the settings and should change. The second names its agent and should
  // stay as it is.
  const open = createAiBinding({ provider: 'default-agent', followsDefaultProvider: true }, '/p', 'AI', null)
  const named = createAiBinding('named-agent', '/p', 'AI', null)
  const root = createSplitNode('horizontal', createBoundLeaf(open), createBoundLeaf(named))
  backend.answers.apply_workspace_template = () => ({ root })
  await store.instantiateTemplateAsNewWorkspace('t', 'p')
  // The real storage is put back before the check, so that a failing check doesn't affect later
  // tests.
  vi.unstubAllGlobals()
  // Apart from the provider, the first pane must equal the second, which also shows that
  // `followsDefaultProvider` was removed.
  expect(panes().map(({ binding }) => binding)).toEqual([{ ...named, provider: 'own-agent' }, named])
})

test('undoing the deletion of a template also restores it as the default', async () => {
  // Makes an answer that edits the stored data when it is called and returns the result. The edit
  // runs at that moment, so it builds on earlier changes.
  const change = (edit: () => Partial<AppData>) => () =>
    (backend.stored.data = { ...backend.stored.data, ...edit() })
  backend.answers.delete_workspace_template = change(() => ({ templates: [], defaultTemplateId: null }))
  // The template is stored under the id that was asked for. If the undo didn't send the old id,
  // the check at the end would fail.
  backend.answers.upsert_workspace_template = ({ templateId }: { templateId: string }) => {
    const saved = { ...template, id: templateId }
    return { change: change(() => ({ templates: [saved] }))(), template: saved }
  }
  backend.answers.set_default_workspace_template = ({ templateId }: { templateId: string }) =>
    change(() => ({ defaultTemplateId: templateId }))()
  await store.deleteTemplate('t')
  expect(store.state.data.templates).toEqual([])
  await press('Undo')
  // The undo sends two requests in turn, the template and then the default, so the check waits
  // until both have arrived.
  await expect.poll(() => store.state.data).toMatchObject({ templates: [template], defaultTemplateId: 't' })
})

test('reopening a closed tab continues the editing of its template', async () => {
  backend.answers.apply_workspace_template = () => ({ root: createBoundLeaf(createScriptBinding('s')) })
  await store.editTemplate('t', 'p')
  // The id is kept because the tab is no longer the active one after closing.
  const { id } = store.activeTab.value!
  expect(store.activeTab.value).toMatchObject({ templateEdit: { templateId: 't' } })
  await store.closeTab(id)
  store.reopenClosedWorkspace(id)
  // The reopened tab has the same id and still carries its mark, including the project, so
  // updating the template from it remains possible.
  expect(store.activeTab.value).toMatchObject({ id, templateEdit: { templateId: 't', projectId: 'p' } })
})
