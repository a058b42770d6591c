/*
 * Reads and toggles the split mode of a commit pane, kept in the pane's `gitCommitSplit` view
 * state.
 */
import type { WorkspaceSelectors } from '../workspace/base/workspace-selectors.ts'
import type { PaneViewState } from '../workspace/panes/pane-view-state.ts'

type Panes = Pick<WorkspaceSelectors, 'getPane'>
const viewOf = ({ getPane }: Panes, paneId: string) => getPane(paneId)?.gitCommitSplit

/** Whether a commit pane suggests how to split its changes into several commits. */
export const isGitCommitSplit = (store: Panes, paneId: string): boolean =>
  viewOf(store, paneId)?.active === true

export function toggleGitCommitSplit(
  store: Pick<PaneViewState, 'setGitCommitSplit'> & Panes,
  paneId: string,
): void {
  // The spread keeps the other fields. A pane without this state counts as inactive, so its first
  // toggle stores `{ active: true }`.
  store.setGitCommitSplit(paneId, { ...viewOf(store, paneId), active: !isGitCommitSplit(store, paneId) })
}
