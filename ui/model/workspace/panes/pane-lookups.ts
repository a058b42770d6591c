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
/** Finds a tab with only the wanted pane, or with `alsoBeside` also one with others. The active tab is searched first. */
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

/**
 * Whether a pane shows the wanted pull request. A single pane shows both its conversation and its changes. The pane of another
 * project doesn't count, even one of the same repository, because "Check out" there would change that project's folder.
 */
export function showsPullRequest(shown: PaneBinding, wanted: PullRequestBinding): boolean {
  if (shown.kind !== 'pullRequest' && shown.kind !== 'pullRequestDiff') return false
  if (shown.projectId !== wanted.projectId) return false
  return getBindingRuntimeKey({ ...shown, kind: 'pullRequest' }, '') === getBindingRuntimeKey(wanted, '')
}
/** Finds a pane that shows the pull request. The tab `firstTabId` is searched first. */
export function findPullRequestPane(
  tabs: readonly WorkspaceTab[],
  firstTabId: string | null,
  wanted: PullRequestBinding,
): PaneAddress | null {
  const inOrder = tabs.toSorted((a, b) => Number(b.id === firstTabId) - Number(a.id === firstTabId))
  return findPaneShowing(
    inOrder.filter(({ kind }) => kind === 'workspace'),
    shown => showsPullRequest(shown, wanted),
  )
}

/**
 * The panes that "run all", "restart all" and "stop all" act on, one for each session. Shells are only included for "run all":
 * stopping them could end an open editor or background job.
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
