import { type FolderMoves, moveRecords } from '@shared/moved-folders.ts'
import { allTabs } from '../workspace/tabs/tab-lookup.ts'
import { layoutValue } from '../workspace/tabs/tabs.ts'
import type { AppState } from './app-state.ts'

/**
 * Replaces the paths of moved folders in the state that the page saves: panes, drafts and names. Otherwise, its next save would
 * store the old paths again.
 */
export function followMoves(state: AppState, moves: FolderMoves): void {
  const move = moveRecords(moves)
  for (const tab of allTabs(state)) {
    tab.root = layoutValue(move(tab.root))
    tab.activeEnvByProject = move(tab.activeEnvByProject)
  }
  state.data.dashboards = move(state.data.dashboards)
  state.recentlyClosedWorkspaces = move(state.recentlyClosedWorkspaces)
  state.paneDrafts = move(state.paneDrafts)
  state.terminalNames = move(state.terminalNames)
  state.git.commitMessageDrafts = move(state.git.commitMessageDrafts)
  state.git.conflictDrafts = move(state.git.conflictDrafts)
  Object.assign(state.explorer, move(state.explorer))
}
