import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { PaneViewState } from '../workspace/panes/pane-view-state.ts'

const viewOf = ({ state }: { state: AppState }, paneId: string) =>
  findPaneNode(state, paneId)?.leaf.gitCommitSplit

/** Whether a commit pane shows how its changes can be split into commits. */
export const isGitCommitSplit = (store: { state: AppState }, paneId: string): boolean =>
  viewOf(store, paneId)?.active === true

export function toggleGitCommitSplit(
  store: Pick<PaneViewState, 'setGitCommitSplit'> & { state: AppState },
  paneId: string,
): void {
  store.setGitCommitSplit(paneId, { ...viewOf(store, paneId), active: !isGitCommitSplit(store, paneId) })
}
