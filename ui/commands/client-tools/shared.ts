import type { Project, WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { type Fields, textOf } from '@/model/ai/tool-values.ts'
import type { ActivityTarget } from '@/model/assistant/client-tool.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { hasProgram } from '@/model/terminals/script-status.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { resolveProjectFromCandidates } from '../active-project.ts'

// Targets: where the page shows that a tool is at work

type Targets = (input: Fields, context: ClientToolContext) => ActivityTarget[]

export const targetActiveTab: Targets = (_, { runner }) => [
  { kind: 'workspace', tabId: runner.state.activeTabId || null },
]
export const targetInputTab: Targets = ({ tab_id: tabId }, { runner }) => [
  { kind: 'workspace', tabId: textOf(tabId) || runner.state.activeTabId || null },
]
export const targetInputPane: Targets = (input, { runner }) => {
  const paneId = textOf(input.pane_id)
  const tabId = textOf(input.tab_id) || runner.state.activeTabId
  return paneId && tabId ? [{ kind: 'pane', tabId, paneId }] : []
}
export const explorerPanel =
  (panel: string): Targets =>
  ({ project_id: projectId }) => [
    { kind: 'explorer', panel, ...(textOf(projectId) && { projectId: textOf(projectId) }) },
  ]
export const gitAndTab: Targets = (input, context) => [
  ...explorerPanel('git')(input, context),
  ...targetActiveTab(input, context),
]
export const settingsTab =
  (tab: string | null): Targets =>
  () => [{ kind: 'settings', tab }]

export const paneTargets = (pane: PaneAddress | null | undefined): ActivityTarget[] =>
  pane ? [{ kind: 'pane', tabId: pane.tabId, paneId: pane.paneId }] : []
export const tabTargets = (tab: { tabId: string } | null | undefined): ActivityTarget[] =>
  tab ? [{ kind: 'workspace', tabId: tab.tabId }] : []

// Inputs: the project, tab or pane on which a tool acts

export function requireText(input: Fields, key: string): string {
  const text = textOf(input[key])
  if (!text) throw new Error(`${key} is required.`)
  return text
}
export function requireOneOf<T extends string>(input: Fields, key: string, values: readonly T[]): T {
  const found = values.find(value => value.toLowerCase() === textOf(input[key]).toLowerCase())
  if (!found) throw new Error(`${key} must be one of: ${values.join(', ')}.`)
  return found
}
export function findProject({ state }: Velmora, input: Fields): Project {
  const id = requireText(input, 'project_id')
  const project = state.data.projects.find(known => known.id === id)
  if (!project) throw new Error(`Unknown project: ${id}. Call list_projects first.`)
  return project
}
export function findProjectOrActive(runner: Velmora, input: Fields): Project {
  if (textOf(input.project_id)) return findProject(runner, input)
  const project = resolveProjectFromCandidates(runner)
  if (!project) throw new Error('project_id is required. Call list_projects first.')
  return project
}
/** Without a tab id, the active tab is used. */
export function findInputTab({ state }: Velmora, input: Fields): WorkspaceTab {
  const id = textOf(input.tab_id) || state.activeTabId
  const tab = findWorkspaceTab(state, id)
  if (!tab) throw new Error(`Unknown tab: ${id || 'none is open'}. Call list_workspace_tabs first.`)
  return tab
}

/** A pane that a tool acts on. Its ids are empty for a script that isn't open yet. */
export interface PaneOfTab extends PaneAddress {
  binding: PaneBinding | null
}
export function findInputPane(runner: Velmora, input: Fields): PaneOfTab {
  const tab = findInputTab(runner, input)
  const paneId = textOf(input.pane_id) || getPreferredPaneId(runner.state, tab)
  const pane = listLayoutPanes(tab.root).find(({ id }) => id === paneId)
  if (!pane)
    throw new Error(
      paneId
        ? `Pane ${paneId} is not in this tab. Call list_workspace_panes first.`
        : 'This tab has no pane. Call list_workspace_panes first.',
    )
  return { tabId: tab.id, paneId: pane.id, binding: pane.binding }
}

export const runsSomething = (binding: PaneBinding | null): boolean =>
  binding?.kind === 'script' || binding?.kind === 'shell' || binding?.kind === 'customScript'
/** Whether ending the pane would end something. An idle shell counts, too, as it may have background jobs. */
export function isRunning({ state }: Velmora, { binding, paneId }: PaneOfTab): boolean {
  const key = getBindingRuntimeKey(binding, paneId)
  return key !== null && hasProgram(state, key)
}

type Opened = ReturnType<Velmora['newTerminalInActiveTab']>
/**
 * Opens a pane in the tab with the given id, or else in the active one. Agents pass the id of a tab that they have just opened: if
 * the person writes in another tab, that one becomes active again, and would get the pane.
 */
export function openIn(
  input: Fields,
  runner: Velmora,
  inPane: (tabId: string, paneId: string) => Opened,
  inActiveTab: () => Opened,
): Opened {
  if (!textOf(input.tab_id)) return inActiveTab()
  const tab = findInputTab(runner, input)
  return inPane(tab.id, getPreferredPaneId(runner.state, tab) ?? '')
}
