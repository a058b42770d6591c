import { copyAutomationRecord, newAutomation } from '@shared/automations/new-automation.ts'
import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import type { AppData } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { listLayoutPanes, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { createAutomationBinding } from '@shared/workspace/pane-binding-factories.ts'
import { layoutValue, workspaceTabTitle } from '@/model/workspace/tabs.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import type { ShowUndoToast } from '../app/undo-toasts.ts'
import type { Velmora } from '../store-slices.ts'
import { changeAppData } from '../workspace/app-data.ts'
import type { PaneTarget } from '../workspace/open-pane.ts'

export interface AutomationCommands {
  /** Null for a project that is gone, and when it couldn't be kept. */
  createAutomation: (projectId: string, name?: string) => Promise<Automation | null>
  /** In the project in which the person works; null without projects. */
  createAutomationForActiveProject: (openIn?: 'dedicatedTab' | 'activeTab') => Promise<Automation | null>
  /** Fills the pane with it. */
  createAutomationInPaneTarget: (projectId: string, target: PaneTarget) => Promise<Automation | null>
  duplicateAutomation: (automationId: string) => Promise<Automation | null>
  /** Rejects when the graph couldn't be kept. */
  updateAutomationGraph: (automationId: string, graph: AutomationGraph) => Promise<void>
  renameAutomation: (automationId: string, name: string) => Promise<void>
  setAutomationEnabled: (automationId: string, enabled: boolean) => Promise<void>
  deleteAutomation: (automationId: string) => Promise<void>
  /** Whether a run has begun. */
  fireAutomationTrigger: (automationId: string, triggerNodeId: string) => Promise<boolean>
}
type Needed = Pick<
  Velmora,
  | 'activeTab'
  | 'addBindingToPaneTarget'
  | 'closeTabPane'
  | 'getProjectById'
  | 'openAutomationPaneInDedicatedTab'
  | 'openPane'
  | 'resolveWorkspaceOpenContext'
>
type Open = (automation: Automation) => unknown

const bindingOf = ({ id, name, projectId }: Automation) => createAutomationBinding(id, projectId, name)

export function createAutomationCommands(
  state: AppState,
  store: Needed,
  showUndoToast: ShowUndoToast,
): AutomationCommands {
  const find = (id: string) => state.data.automations.find(automation => automation.id === id)
  /** One after the other, so that the last answer is the newest. */
  let queue: Promise<unknown> = Promise.resolve()
  function change(command: () => Promise<AppData>): Promise<AppData> {
    const result = queue.then(() => changeAppData(state, command()))
    queue = result.catch(() => {})
    return result
  }
  async function attempt(work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work()
      return true
    } catch (error) {
      recordError(state, 'automations', error)
      return false
    }
  }
  function list(automation: Automation): void {
    const others = state.data.automations
    state.data.automations = others.some(({ id }) => id === automation.id)
      ? others.map(known => (known.id === automation.id ? automation : known))
      : [...others, automation]
  }
  /** Shows a change at once; one that couldn't be kept is taken back. */
  async function changeNow(automation: Automation, command: () => Promise<AppData>): Promise<void> {
    const before = find(automation.id)
    list(automation)
    try {
      await change(command)
    } catch (error) {
      const stored = changeAppData(
        state,
        invokeBackend('get_app_state', null).then(({ data }) => data),
      )
      await stored.catch(() => {
        if (before) list(before)
        else state.data.automations = state.data.automations.filter(({ id }) => id !== automation.id)
      })
      throw error
    }
  }
  async function edit(automationId: string, patch: Partial<Automation>, command: () => Promise<AppData>) {
    const automation = find(automationId)
    await (automation ? changeNow({ ...automation, ...patch }, command) : change(command))
  }
  const openInOwnTab: Open = ({ id }) => store.openAutomationPaneInDedicatedTab(id)
  async function add(automation: Automation, open = openInOwnTab): Promise<Automation | null> {
    const added = attempt(() => changeNow(automation, () => invokeBackend('add_automation', { automation })))
    void open(automation)
    return (await added) ? (find(automation.id) ?? automation) : null
  }
  function panesOf(automationId: string): { tabId: string; paneId: string }[] {
    return state.tabs.flatMap(({ id: tabId, root }) =>
      listLayoutPanes(root)
        .filter(({ binding }) => binding?.kind === 'automation' && binding.automationId === automationId)
        .map(({ id: paneId }) => ({ tabId, paneId })),
    )
  }
  /** Tabs show what the bindings say. */
  function relabelPanes(automationId: string, label: string): void {
    for (const tab of state.tabs) {
      const isShown = listLayoutPanes(tab.root).some(
        ({ binding }) => binding?.kind === 'automation' && binding.automationId === automationId,
      )
      if (!isShown || tab.kind !== 'workspace') continue
      const root = mapLayoutPanes(tab.root!, pane =>
        pane.binding?.kind === 'automation' && pane.binding.automationId === automationId
          ? { ...pane, binding: { ...pane.binding, label } }
          : pane,
      )
      tab.root = layoutValue(root)
      tab.name = workspaceTabTitle(state, tab)
    }
  }

  return {
    createAutomation: async (projectId, name) =>
      store.getProjectById(projectId) ? await add(newAutomation(projectId, name)) : null,
    async createAutomationForActiveProject(openIn = 'dedicatedTab') {
      const { project } = store.resolveWorkspaceOpenContext(store.activeTab.value)
      if (!project) return null
      const inActiveTab: Open = automation =>
        store.openPane({ binding: bindingOf(automation), placement: { mode: 'activeTab' } })
      return add(newAutomation(project.id), openIn === 'activeTab' ? inActiveTab : openInOwnTab)
    },
    createAutomationInPaneTarget: async (projectId, target) =>
      store.getProjectById(projectId)
        ? await add(newAutomation(projectId), automation =>
            store.addBindingToPaneTarget(target, bindingOf(automation)),
          )
        : null,
    async duplicateAutomation(automationId) {
      const source = find(automationId)
      return source ? await add(copyAutomationRecord(source)) : null
    },
    async updateAutomationGraph(automationId, graph) {
      if (!hasBackend()) throw new Error('The backend isn’t running. Your changes stay here until it does.')
      await edit(automationId, { graph }, () =>
        invokeBackend('update_automation_graph', { automationId, graph }),
      )
    },
    async renameAutomation(automationId, text) {
      const name = text.trim()
      if (!name) return
      const command = () => invokeBackend('rename_automation', { automationId, name })
      await attempt(() => edit(automationId, { name }, command))
      relabelPanes(automationId, find(automationId)?.name ?? name)
    },
    async setAutomationEnabled(automationId, enabled) {
      const command = () => invokeBackend('set_automation_enabled', { automationId, enabled })
      await attempt(() => edit(automationId, { enabled }, command))
    },
    async deleteAutomation(automationId) {
      const automation = find(automationId)
      const isDeleted =
        automation &&
        (await attempt(() => change(() => invokeBackend('delete_automation', { automationId }))))
      if (!isDeleted) return
      const panes = panesOf(automationId)
      showUndoToast({
        title: 'Automation deleted',
        description: `"${automation.name}" was deleted.`,
        icon: 'lucide:trash-2',
        undo: () => change(() => invokeBackend('add_automation', { automation })),
        finalize() {
          for (const { tabId, paneId } of panes) store.closeTabPane(tabId, paneId, { undoToast: false })
        },
      })
    },
    fireAutomationTrigger(automationId, triggerNodeId) {
      const fire = () =>
        invokeBackend('fire_automation_trigger', { automationId, triggerNodeId, focus: true })
      return attempt(fire)
    },
  }
}
