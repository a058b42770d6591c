import type { ActivityItem } from '@shared/contract/app.ts'
import type { PipelineChannel } from '@shared/extensions/permissions.ts'
import { EXPLORER_TREE_IDS, type ExplorerTreeId } from '@shared/explorer-trees.ts'
import type { ExtensionPanel } from '../extensions/rail-entries.ts'

export interface PanelChipSnooze {
  aiSessionKeys: string[]
  scriptItemIds: string[]
  pullRequestKeys: string[]
}

export function emptyPanelChipSnooze(): PanelChipSnooze {
  return { aiSessionKeys: [], scriptItemIds: [], pullRequestKeys: [] }
}

export interface ExplorerState {
  sidebarView: string
  /** Content of the views "extension" and "pipelines". */
  extensionPanel: ExtensionPanel | null
  pipelinesChannel: PipelineChannel
  pinnedRailViews: string[]
  pinnedRailActive: string | null
  pinnedRailHidden: boolean
  /** Width in pixels by view. */
  pinnedRailSizes: Record<string, number>
  expandedItemIds: string[]
  /** Collapsed rows. A row in neither list is new and gets expanded. */
  collapsedItemIds: string[]
  expandedListIds: string[]
  collapsedEnvProjectIds: string[]
  expandedPullRequestIds?: string[]
  pullRequestSort?: 'updated' | 'number' | 'title'
  pullRequestLastViewedAt?: Record<string, string>
  /** -1 until the first scroll. */
  scrollTop: number
  projectOrder: string[]
  dashboardOrder: string[]
  pinnedGroupIds: string[]
  pinnedScriptIds: string[]
  savedShellIds: string[]
  pinnedShellIds: string[]
  shellLabels: Record<string, string>
  activePanel: string
  panelOrder: ExplorerTreeId[]
  panelChipSnooze: PanelChipSnooze
}
export interface ExplorerPaneState {
  collapsed: boolean
  /** Share of the window's width in percent. */
  size: number
}

export interface ActivityState {
  items: ActivityItem[]
  loaded: boolean
}

export interface ExplorerAreaState {
  activity: ActivityState
  explorer: ExplorerState
  /** All collapsible rows of the scripts tree that have existed since the start, with their project. */
  knownExplorerRows: ReadonlyMap<string, string | null>
  explorerPane: ExplorerPaneState
  envSidePane: { collapsed: boolean; width: number }
}

export function defaultExplorerState(): ExplorerState {
  return {
    sidebarView: 'explorer',
    extensionPanel: null,
    pipelinesChannel: 'ci',
    pinnedRailViews: [],
    pinnedRailActive: null,
    pinnedRailHidden: false,
    pinnedRailSizes: {},
    expandedItemIds: [],
    collapsedItemIds: [],
    expandedListIds: [],
    collapsedEnvProjectIds: [],
    scrollTop: -1,
    projectOrder: [],
    dashboardOrder: [],
    pinnedGroupIds: [],
    pinnedScriptIds: [],
    savedShellIds: [],
    pinnedShellIds: [],
    shellLabels: {},
    activePanel: 'ai',
    panelOrder: [...EXPLORER_TREE_IDS],
    panelChipSnooze: emptyPanelChipSnooze(),
  }
}

export function defaultExplorerAreaState(explorerPane: ExplorerPaneState): ExplorerAreaState {
  return {
    activity: { items: [], loaded: false },
    explorer: defaultExplorerState(),
    knownExplorerRows: new Map(),
    explorerPane,
    envSidePane: { collapsed: false, width: 220 },
  }
}
