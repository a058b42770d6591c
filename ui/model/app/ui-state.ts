/*
 * Turns the live state of the page into the record that is stored, and back. Building leaves out
 * projects whose clone is still pending and goes back to the space and tab that were active before
 * them. Restoring passes the stored parts through the normalizers of their areas and writes the
 * results into the given state. Tabs have to be restored before whatever refers to their ids, such
 * as the focused panes and project spaces.
 */
import type { StoredUiState } from '@shared/contract/app.ts'
import type { ClosedWorkspace, WorkspaceTab } from '@shared/contract/workspace.ts'
import { clampRoundedInt, isPlainRecord, textMap } from '@shared/value-coercers.ts'
import { markRaw } from 'vue'
import { restoreConflictDrafts } from '../git/conflict-drafts.ts'
import { normalizeAiRailState } from '../ai/rail-state.ts'
import { normalizeExplorerPaneState } from '../explorer/explorer-pane.ts'
import type { ExplorerAreaState } from '../explorer/state.ts'
import { restoreExplorer } from '../explorer/stored-explorer.ts'
import { normalizeInboxTriage } from '../inbox/triage-state.ts'
import { normalizeOnboardingState } from '../onboarding/checklist.ts'
import { forgetMereQuotes, restoreTaskDrafts, storeTaskDrafts } from '../tasks/task-drafts.ts'
import { normalizePaneDrafts } from '../workspace/pane-drafts.ts'
import { normalizeProjectSpacesState } from '../workspace/projects/project-spaces.ts'
import { normalizeClosedWorkspaces, restoreTabs } from '../workspace/stored-workspace.ts'
import type { AppState } from './app-state.ts'

const SIDE_PANE_WIDTH = [160, 420] as const

/** Leaves out projects that are still being cloned, because a clone ends with the program. Tabs with panes are kept. */
function withoutPendingProjects(state: AppState): Pick<AppState, 'tabs' | 'activeTabId' | 'projectSpaces'> {
  const { activeTabId, pendingProjects, projectSpaces, tabs } = state
  // Without pending projects the state is returned as it is, not copied.
  if (!pendingProjects.length) return state
  const find = (key: string | null | undefined) => pendingProjects.find(pending => pending.key === key)
  let [active, shown] = [projectSpaces.active, activeTabId]
  // A clone may have been started from the space of another pending one, so this goes back step by
  // step: from `b` over `a` to `shop` if both `b` and `a` are pending. The tab moves along with
  // the space.
  for (let pending = find(active); pending; pending = find(active))
    [active, shown] = [pending.previousSpace, pending.previousTabId]
  // The results are copies, so storing the state doesn't remove pending projects from the page.
  return {
    tabs: tabs.filter(({ root, spaceProjectId }) => root || !find(spaceProjectId)),
    activeTabId: shown,
    projectSpaces: { ...projectSpaces, active },
  }
}

/** The stored state of the page. Each change writes nearly all of it, so large data doesn't belong here. */
export function buildUiState(
  state: AppState,
): StoredUiState & { workspace: { tabs: WorkspaceTab[]; recentlyClosedWorkspaces: ClosedWorkspace[] } } {
  const { focusedPaneByTab, envSidePane, explorerPane } = state
  // These three must come from here and not from `state`, or pending projects would be stored.
  const { tabs, activeTabId, projectSpaces } = withoutPendingProjects(state)
  return {
    workspace: {
      tabs,
      activeTabId,
      focusedPaneByTab,
      terminalNames: state.terminalNames,
      envSidePane,
      explorerPane,
      projectSpaces,
      aiRail: state.aiRail,
      gitCommitMessageDrafts: state.git.commitMessageDrafts,
      gitConflictDraft: state.git.conflictDrafts,
      recentlyClosedWorkspaces: state.recentlyClosedWorkspaces,
      paneDrafts: state.paneDrafts,
      taskDrafts: storeTaskDrafts(state.tasks),
      keptTexts: state.keptTexts,
    },
    explorer: { ...state.explorer, onboarding: state.onboarding },
  }
}

function restoreSidePane(raw: unknown): ExplorerAreaState['envSidePane'] {
  const { collapsed, width } = isPlainRecord(raw) ? raw : {}
  // Only a real `true` collapses the pane, and 220 is used where clampRoundedInt gives no number.
  return { collapsed: collapsed === true, width: clampRoundedInt(width, SIDE_PANE_WIDTH) ?? 220 }
}

/** Restores the stored state. Missing or invalid values keep their defaults. */
export function restoreUiState(
  state: AppState,
  { workspace, explorer }: StoredUiState,
  projectIds: ReadonlySet<string>,
): void {
  // The object is changed instead of replaced, because other parts of the store refer to it.
  Object.assign(state.explorer, restoreExplorer(explorer, projectIds))
  // Onboarding is stored inside the explorer record but is a field of its own in the state,
  // matching buildUiState.
  state.onboarding = normalizeOnboardingState(explorer.onboarding)
  state.explorerPane = normalizeExplorerPaneState(workspace.explorerPane, state.explorerPane)
  state.envSidePane = restoreSidePane(workspace.envSidePane)
  state.aiRail = normalizeAiRailState(workspace.aiRail)
  state.git.commitMessageDrafts = textMap(workspace.gitCommitMessageDrafts)
  state.git.conflictDrafts = restoreConflictDrafts(workspace.gitConflictDraft)
  state.recentlyClosedWorkspaces = normalizeClosedWorkspaces(workspace.recentlyClosedWorkspaces)
  state.paneDrafts = normalizePaneDrafts(workspace.paneDrafts)
  // Accepts a single text as well as a list: `a` becomes a list with `a`, and a missing value
  // becomes an empty list.
  state.keptTexts = [workspace.keptTexts].flat().filter(text => typeof text === 'string')
  Object.assign(state.tasks, restoreTaskDrafts(workspace.taskDrafts, projectIds))

  // markRaw keeps Vue from wrapping the triage in a reactive proxy, so changes within it aren't
  // tracked.
  state.inbox = workspace.inbox ? markRaw(normalizeInboxTriage(workspace.inbox, Date.now())) : null

  state.terminalNames = textMap(workspace.terminalNames)
  const stored = restoreTabs(workspace.tabs, projectIds)
  // Without a usable stored tab the present tabs stay. The state must already hold at least one,
  // because the active tab falls back to `ids[0]`.
  if (stored.length) state.tabs = stored
  const ids = state.tabs.map(({ id }) => id)
  const active = ids.find(id => id === workspace.activeTabId) ?? ids[0]!
  state.activeTabId = active
  // The active tab comes first and the others follow in tab order: `a`, `b`, `c` with `b` active
  // gives `b`, `a`, `c`.
  state.recentTabIds = [active, ...ids.filter(id => id !== active)]
  // Needs the restored drafts and the restored tabs, so it has to run after both.
  forgetMereQuotes(state.tasks, state.tabs)
  // Entries of tabs that don't exist any more are dropped.
  const focused = Object.entries(textMap(workspace.focusedPaneByTab)).filter(([id]) => ids.includes(id))
  state.focusedPaneByTab = Object.fromEntries(focused)
  // Gets the tab ids because a space may only remember a last tab that exists.
  state.projectSpaces = normalizeProjectSpacesState(workspace.projectSpaces, projectIds, new Set(ids))
}

/**
 * Removes drafts that the backend dropped, unless they were edited since they were sent. An empty `kept` is ignored, because it
 * contains no information about drafts.
 */
export function dropUnchangedEntries(
  drafts: Record<string, string>,
  sent: Record<string, string>,
  kept: Record<string, string>,
): void {
  if (!Object.keys(kept).length) return
  // With `x` sent, nothing kept under that key and the draft now `xy`, the draft stays. If it is
  // still `x`, it is deleted from the given object.
  for (const [key, text] of Object.entries(sent))
    if (!Object.hasOwn(kept, key) && drafts[key] === text) delete drafts[key]
}
