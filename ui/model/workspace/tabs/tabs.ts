import type { Project, ProjectScript, WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes, resolveVisiblePaneId } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import { markRaw, toRaw } from 'vue'
import type { AppState } from '../../app/app-state.ts'
import { paneTitle } from '../panes/pane-titles.ts'
import type { WorkspaceAreaState } from '../state.ts'
import { templateEditTitle } from '../template-edit.ts'

/**
 * Layout trees are immutable: an edit creates a new tree that shares the unchanged parts. `markRaw` keeps Vue from making them
 * reactive.
 */
export function layoutValue(root: LayoutNode | null): LayoutNode | null {
  return root && markRaw(toRaw(root))
}

/** The pane of a tab that gets the focus: the last focused one, or the pane that covers it in its stack. */
export function getPreferredPaneId(
  { focusedPaneByTab }: Pick<WorkspaceAreaState, 'focusedPaneByTab'>,
  tab: Pick<WorkspaceTab, 'id' | 'root'>,
): string | null {
  return resolveVisiblePaneId(tab.root, focusedPaneByTab[tab.id])
}

function findScriptIn(projects: readonly Project[], id: string): ProjectScript | null {
  for (const { scriptGroups } of projects)
    for (const { scripts } of scriptGroups) {
      const script = scripts.find(known => known.id === id)
      if (script) return script
    }
  return null
}

export function workspaceTabTitle(
  state: AppState,
  tab: WorkspaceTab,
  titleOf: (pane: LayoutLeaf) => string = pane =>
    paneTitle(state, pane, id => findScriptIn(state.data.projects, id)),
): string {
  if (tab.kind === 'dashboard') return tab.name
  if (tab.templateEdit) {
    const template = state.data.templates.find(({ id }) => id === tab.templateEdit!.templateId)
    return template ? templateEditTitle(template.name) : tab.name
  }
  const panes = listLayoutPanes(tab.root)
  if (panes.length > 1) return `${panes.length} panes`
  return panes[0] ? titleOf(panes[0]) : tab.name
}

/** Whether a tab can be closed. The last tab can't be while it is empty. */
export function canCloseTab(
  tab: Pick<WorkspaceTab, 'id' | 'kind' | 'root'>,
  visible: readonly WorkspaceTab[],
): boolean {
  return tab.kind === 'dashboard' || tab.root !== null || visible.some(({ id }) => id !== tab.id)
}
export function otherTabIds(visible: readonly WorkspaceTab[], tabId: string): string[] {
  const ids = visible.map(({ id }) => id)
  return ids.includes(tabId) ? ids.filter(id => id !== tabId) : []
}
export function tabIdsToTheRight(visible: readonly WorkspaceTab[], tabId: string): string[] {
  const ids = visible.map(({ id }) => id)
  const index = ids.indexOf(tabId)
  return index < 0 ? [] : ids.slice(index + 1)
}
