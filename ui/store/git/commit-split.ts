import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '../store-slices.ts'

const viewOf = ({ state }: Pick<Velmora, 'state'>, paneId: string) =>
  findPaneNode(state, paneId)?.leaf.gitCommitSplit

/** Whether a commit pane shows how its changes can be split into commits. */
export const isGitCommitSplit = (store: Pick<Velmora, 'state'>, paneId: string): boolean =>
  viewOf(store, paneId)?.active === true

export function toggleGitCommitSplit(
  store: Pick<Velmora, 'setGitCommitSplit' | 'state'>,
  paneId: string,
): void {
  store.setGitCommitSplit(paneId, { ...viewOf(store, paneId), active: !isGitCommitSplit(store, paneId) })
}
