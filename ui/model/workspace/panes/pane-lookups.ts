import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, PullRequestBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { PaneAddress } from '../state.ts'

type Shows = (binding: PaneBinding) => boolean

export function findPaneShowing(tabs: readonly WorkspaceTab[], shows: Shows): PaneAddress | null {
  for (const { id: tabId, root } of tabs)
    for (const { id: paneId, binding } of listLayoutPanes(root))
      if (binding && shows(binding)) return { tabId, paneId }
  return null
}
/** A tab that is there for nothing but this, or else one where it stands beside others; the active one first. */
export function findDedicatedPane(
  tabs: readonly WorkspaceTab[],
  activeTab: WorkspaceTab | null,
  shows: Shows,
  alsoBeside = false,
): PaneAddress | null {
  const inOrder = (activeTab ? [activeTab, ...tabs] : tabs).filter(({ kind }) => kind === 'workspace')
  const alone = inOrder.filter(({ root }) => root?.kind === 'terminal')
  return findPaneShowing(alone, shows) ?? (alsoBeside ? findPaneShowing(inOrder, shows) : null)
}

/** The changes of a pull request stand in the same pane as the rest of it. */
export function showsPullRequest(shown: PaneBinding, wanted: PullRequestBinding): boolean {
  if (shown.kind !== 'pullRequest' && shown.kind !== 'pullRequestDiff') return false
  return getBindingRuntimeKey({ ...shown, kind: 'pullRequest' }, '') === getBindingRuntimeKey(wanted, '')
}
/** Any pane of the workspace with that pull request of the project; the given tab is looked through first. */
export function findPullRequestPane(
  tabs: readonly WorkspaceTab[],
  firstTabId: string | null,
  wanted: PullRequestBinding,
): PaneAddress | null {
  const inOrder = tabs.toSorted((a, b) => Number(b.id === firstTabId) - Number(a.id === firstTabId))
  return findPaneShowing(
    inOrder.filter(({ kind }) => kind === 'workspace'),
    shown => showsPullRequest(shown, wanted) && 'projectId' in shown && shown.projectId === wanted.projectId,
  )
}

/**
 * The panes that "run all", "restart all" and "stop all" mean, one for each session. Only "run all" means shells:
 * ending a shell would end an editor or a background job that somebody has open there.
 */
export function listRunnablePanes(
  root: LayoutNode | null,
  { withShells }: { withShells: boolean },
): LayoutLeaf[] {
  const panes = new Map<string, LayoutLeaf>()
  for (const pane of listLayoutPanes(root)) {
    const key = getBindingRuntimeKey(pane.binding, pane.id)
    const kind = pane.binding?.kind
    const runs = kind === 'script' || kind === 'customScript' || (withShells && kind === 'shell')
    if (runs && key && !panes.has(key)) panes.set(key, pane)
  }
  return [...panes.values()]
}
