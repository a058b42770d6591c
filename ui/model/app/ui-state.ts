import type { StoredUiState } from '@shared/contract/app.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { isPlainRecord, textMap } from '@shared/value-coercers.ts'
import { normalizeExplorerPaneState } from '../explorer/explorer-pane.ts'
import { completeExplorerTreeOrder } from '../explorer/explorer-trees.ts'
import { defaultExplorerState, type ExplorerState } from '../explorer/state.ts'
import type { AppState } from './app-state.ts'

const texts = (raw: unknown): string[] =>
  (Array.isArray(raw) ? raw : []).filter((item): item is string => typeof item === 'string')

/** What the page stores of itself, whole records at a time. */
export function buildUiState(state: AppState): StoredUiState {
  const { tabs, activeTabId, focusedPaneByTab, envSidePane, explorerPane, projectSpaces } = state
  return {
    workspace: {
      tabs,
      activeTabId,
      focusedPaneByTab,
      envSidePane,
      explorerPane,
      projectSpaces,
      gitCommitMessageDrafts: state.git.commitMessageDrafts,
      recentlyClosedWorkspaces: state.recentlyClosedWorkspaces,
    },
    explorer: { ...state.explorer, onboarding: state.onboarding },
  }
}

function restoreExplorer(raw: Record<string, unknown>): ExplorerState {
  const fallback = defaultExplorerState()
  const lists = Object.fromEntries(
    Object.entries(fallback).flatMap(([key, value]) =>
      Array.isArray(value) ? [[key, texts(raw[key])]] : [],
    ),
  )
  return {
    ...fallback,
    ...lists,
    sidebarView:
      raw.sidebarView === 'ai' || raw.sidebarView === 'gettingStarted' ? raw.sidebarView : 'explorer',
    scrollTop: typeof raw.scrollTop === 'number' ? raw.scrollTop : fallback.scrollTop,
    shellLabels: textMap(raw.shellLabels),
    activePanel: typeof raw.activePanel === 'string' ? raw.activePanel : fallback.activePanel,
    panelOrder: completeExplorerTreeOrder(raw.panelOrder),
  }
}

function restoreTabs(raw: unknown, projectIds: ReadonlySet<string>): WorkspaceTab[] {
  return (Array.isArray(raw) ? raw : []).filter(isPlainRecord).flatMap(tab => {
    if (typeof tab.id !== 'string' || typeof tab.name !== 'string') return []
    const space = tab.spaceProjectId
    return {
      ...(tab as unknown as WorkspaceTab),
      kind: tab.kind === 'dashboard' ? 'dashboard' : 'workspace',
      root: (tab.root as WorkspaceTab['root'] | undefined) ?? null,
      dirty: tab.dirty === true,
      readOnly: tab.readOnly === true,
      spaceProjectId: typeof space === 'string' && projectIds.has(space) ? space : null,
    }
  })
}

/** Puts stored records back into the state; what is missing or broken in them keeps its initial value. */
export function restoreUiState(state: AppState, { workspace, explorer }: StoredUiState): void {
  state.explorer = restoreExplorer(explorer)
  state.explorerPane = normalizeExplorerPaneState(workspace.explorerPane, state.explorerPane)
  state.git.commitMessageDrafts = textMap(workspace.gitCommitMessageDrafts)

  const tabs = restoreTabs(workspace.tabs, new Set(state.data.projects.map(({ id }) => id)))
  if (!tabs.length) return
  const ids = tabs.map(({ id }) => id)
  const stored = workspace.activeTabId
  const active = ids.find(id => id === stored) ?? ids[0]!
  state.tabs = tabs
  state.activeTabId = active
  state.recentTabIds = [active, ...ids.filter(id => id !== active)]
  const focused = Object.entries(textMap(workspace.focusedPaneByTab)).filter(([id]) => ids.includes(id))
  state.focusedPaneByTab = Object.fromEntries(focused)
}
