import { pluralizeCount } from '@shared/count-text.ts'
import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import type { AppDataChange, Project } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { listLayoutPanes, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { createAutomationBinding } from '@shared/workspace/pane-binding-factories.ts'
import { findWorkingFolder } from '@shared/workspace/tab-answers.ts'
import { layoutValue, workspaceTabTitle } from '@/model/workspace/tabs/tabs.ts'
import { hasBackend, invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import { isDoneByItself } from '@/platform/hand.ts'
import { recordError } from '../app/app-log.ts'
import { askConfirmation } from '../app/confirmation.ts'
import type { ShowUndoToast } from '../app/undo-toasts.ts'
import type { WorkspaceSelectors } from '../workspace/base/workspace-selectors.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'
import type { PaneOperations } from '../workspace/panes/pane-operations.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { NewPaneCommands } from '../workspace/panes/new-pane-commands.ts'
import type { PaneTarget } from '../workspace/panes/open-pane-request.ts'
import type { TabOperations } from '../workspace/tabs/tab-operations.ts'
import type { AutomationRuns } from './automation-runs.ts'
import type { AutomationChanges } from './automation-changes.ts'

type OpenIn = 'dedicatedTab' | 'activeTab'
interface Strict {
  /** If true, the function rejects on failure. Otherwise, it shows the error to the person. */
  strict?: boolean
}

export interface AutomationCommands {
  createAutomation: (projectId: string, name?: string, openIn?: OpenIn) => Promise<Automation | null>
  /** Returns the project for a new automation, which is that of the active tab. Null if there are no projects. */
  findProjectForNewAutomation: () => Project | null
  createAutomationForActiveProject: (openIn?: OpenIn) => Promise<Automation | null>
  createAutomationInPaneTarget: (projectId: string, target: PaneTarget) => Promise<Automation | null>
  duplicateAutomation: (automationId: string) => Promise<Automation | null>
  updateAutomationGraph: (
    automationId: string,
    graph: AutomationGraph,
    /** The graph as it was before editing. With it, the backend can keep changes that were made elsewhere meanwhile. */
    base?: AutomationGraph,
  ) => Promise<void>
  renameAutomation: (automationId: string, name: string, options?: Strict) => Promise<void>
  setAutomationEnabled: (automationId: string, enabled: boolean, options?: Strict) => Promise<void>
  deleteAutomation: (automationId: string, options?: Strict) => Promise<void>
  fireAutomationTrigger: (automationId: string, triggerNodeId: string, options?: Strict) => Promise<boolean>
}
type Needed = Pick<WorkspaceSelectors, 'activeTab'> &
  Pick<PaneOpeners, 'addBindingToPaneTarget' | 'openAutomationPaneInDedicatedTab' | 'openPane'> &
  Pick<PaneOperations, 'closeTabPane'> &
  Pick<TabOperations, 'closeDeletedTabs' | 'closeTab'> &
  Pick<ProjectResolvers, 'getProjectById' | 'getProjectForCwd'> &
  Pick<NewPaneCommands, 'resolveWorkspaceOpenContext'> &
  Pick<AutomationRuns, 'cancelAutomationRuns' | 'isAutomationRunning'>
type Open = (automation: Automation) => unknown

/** Loaded on first use, because this module includes the definitions of all kinds of steps. */
const newRecords = () => import('@shared/automations/new-automation.ts')

const bindingOf = ({ id, name, projectId }: Automation) => createAutomationBinding(id, projectId, name)

export function createAutomationCommands(
  state: AppState,
  store: Needed,
  changes: AutomationChanges,
  showUndoToast: ShowUndoToast,
): AutomationCommands {
  const find = (id: string) => state.data.automations.find(automation => automation.id === id)
  async function attempt(work: () => Promise<unknown>, { strict = false }: Strict = {}): Promise<boolean> {
    try {
      await work()
      return true
    } catch (error) {
      if (strict) throw error
      recordError(state, 'automations', error)
      return false
    }
  }
  const edit = (id: string, patch: Partial<Automation>, command: () => Promise<AppDataChange>) =>
    changes.change({ id, edit: before => before && { ...before, ...patch }, command })
  const keep = (automation: Automation) =>
    changes.change({
      id: automation.id,
      edit: () => automation,
      command: () => invokeBackend('add_automation', { automation }),
    })
  const openInOwnTab: Open = ({ id }) => store.openAutomationPaneInDedicatedTab(id)
  async function add(automation: Automation, open = openInOwnTab): Promise<Automation | null> {
    const tabs = new Set(state.tabs.map(({ id }) => id))
    const kept = attempt(() => keep(automation))
    await open(automation)
    if (await kept) return find(automation.id) ?? automation
    const own = panesOf(automation.id).find(({ tabId }) => !tabs.has(tabId))
    closePanes(automation.id)
    if (own) await store.closeTab(own.tabId)
    return null
  }
  const isOf = (automationId: string, binding: PaneBinding | null) =>
    binding?.kind === 'automation' && binding.automationId === automationId
  function panesOf(automationId: string): { tabId: string; paneId: string }[] {
    return state.tabs.flatMap(({ id: tabId, root }) =>
      listLayoutPanes(root)
        .filter(({ binding }) => isOf(automationId, binding))
        .map(({ id: paneId }) => ({ tabId, paneId })),
    )
  }
  function closePanes(automationId: string): void {
    for (const { paneId, tabId } of panesOf(automationId))
      void store.closeTabPane(tabId, paneId, { undoToast: false })
  }
  /**
   * Updates the label of each pane that shows the automation. This renames tabs as well, because their titles come from these
   * labels.
   */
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

  /**
   * Says that a disabled automation still runs. Only the person knows if its next step must not begin any more, or if it would be
   * worse to end it halfway.
   */
  function tellOfRun(automationId: string): void {
    useToastQueue().add({
      id: `automation-runs-on:${automationId}`,
      title: `“${find(automationId)?.name}” still runs`,
      description: 'It won’t start by itself again, but goes on with its steps.',
      icon: 'i-lucide-power',
      actions: [{ label: 'Stop it', onClick: () => void store.cancelAutomationRuns(automationId) }],
    })
  }

  /** Asks before an automation is started that still runs. Both runs would change the same files. */
  async function mayRunTwice(automationId: string): Promise<boolean> {
    const answer = await askConfirmation({
      title: `“${find(automationId)?.name}” still runs`,
      description: 'A second run would work in the same folder at the same time.',
      confirmLabel: 'Run it again',
      confirmColor: 'warning',
    })
    return answer === true
  }

  /** Returns the project of the active tab's first pane with a working folder, as a tab may show several projects. */
  function findProjectForNewAutomation(): Project | null {
    const tab = store.activeTab.value
    const folder = findWorkingFolder(tab?.root ?? null, state.data.projects)
    return (folder && store.getProjectForCwd(folder)) || store.resolveWorkspaceOpenContext(tab).project
  }

  const opener = (openIn?: OpenIn): Open =>
    openIn === 'activeTab'
      ? automation => store.openPane({ binding: bindingOf(automation), placement: { mode: 'activeTab' } })
      : openInOwnTab

  async function create(projectId: string, open: Open, name?: string): Promise<Automation | null> {
    const { newAutomation } = await newRecords()
    return add(newAutomation(projectId, name), open)
  }

  return {
    createAutomation: async (projectId, name, openIn) =>
      store.getProjectById(projectId) ? await create(projectId, opener(openIn), name) : null,
    findProjectForNewAutomation,
    async createAutomationForActiveProject(openIn) {
      const project = findProjectForNewAutomation()
      return project && create(project.id, opener(openIn))
    },
    createAutomationInPaneTarget: async (projectId, target) =>
      store.getProjectById(projectId)
        ? await create(projectId, automation => store.addBindingToPaneTarget(target, bindingOf(automation)))
        : null,
    async duplicateAutomation(automationId) {
      const source = find(automationId)
      return source ? await add((await newRecords()).copyAutomationRecord(source)) : null
    },
    async updateAutomationGraph(automationId, graph, base) {
      // An edit may arrive just after the automation was deleted.
      if (!find(automationId)) return
      if (!hasBackend()) throw new Error('The backend isn’t running. Your changes stay here until it does.')
      await edit(automationId, { graph }, () =>
        invokeBackend('update_automation_graph', { automationId, graph, ...(base && { base }) }),
      )
    },
    async renameAutomation(automationId, text, options) {
      const name = text.trim()
      if (!name) return
      const command = () => invokeBackend('rename_automation', { automationId, name })
      await attempt(() => edit(automationId, { name }, command), options)
      relabelPanes(automationId, find(automationId)?.name ?? name)
    },
    async setAutomationEnabled(automationId, enabled, options) {
      const command = () => invokeBackend('set_automation_enabled', { automationId, enabled })
      const isSaved = await attempt(() => edit(automationId, { enabled }, command), options)
      if (isSaved && !enabled && store.isAutomationRunning(automationId)) tellOfRun(automationId)
    },
    async deleteAutomation(automationId, options) {
      const automation = find(automationId)
      if (!automation) return
      // Undo restores a deleted automation for a few seconds, but not its current run. So the person is asked first if it is
      // running or has steps.
      const isBuilt = automation.graph.nodes.length > 1
      /** A function, because the automation may start running while the dialog is open. The text must then change. */
      const question = () => {
        const isRunning = store.isAutomationRunning(automationId)
        const { length } = (find(automationId) ?? automation).graph.nodes
        return {
          title: `Delete “${automation.name}”?`,
          description: isRunning
            ? 'It is running now, and would be stopped.'
            : `Its ${pluralizeCount(length, 'step')} and past runs go with it.`,
          confirmLabel: isRunning ? 'Stop and delete' : 'Delete',
          confirmColor: 'error' as const,
        }
      }
      const isSure =
        options?.strict ||
        !(store.isAutomationRunning(automationId) || isBuilt) ||
        (await askConfirmation(question(), question)) === true
      if (!isSure) return
      const command = () => invokeBackend('delete_automation', { automationId })
      const remove = () => changes.change({ id: automationId, edit: () => undefined, command })
      if (!(await attempt(remove, options))) return
      showUndoToast({
        title: 'Automation deleted',
        description: `"${automation.name}" was deleted.`,
        icon: 'lucide:trash-2',
        undo: () => keep(automation),
        finalize() {
          store.closeDeletedTabs(binding => isOf(automationId, binding))
          closePanes(automationId)
        },
      })
    },
    async fireAutomationTrigger(automationId, triggerNodeId, options) {
      const isAsked = !options?.strict && !isDoneByItself()
      if (isAsked && store.isAutomationRunning(automationId) && !(await mayRunTwice(automationId)))
        return false
      const fire = () =>
        invokeBackend('fire_automation_trigger', { automationId, triggerNodeId, focus: true })
      return await attempt(fire, options)
    },
  }
}
