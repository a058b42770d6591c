import type { PaneBinding } from './pane-binding-types.ts'

export type LayoutNode = LayoutLeaf | LayoutStack | LayoutSplit

/** The panel with an agent's subagents, beside its thread. */
export interface AiSubagentPaneState {
  open: boolean
  /** Width in percent of the pane; null until it is changed. */
  size: number | null
  /** The selected subagent or task, such as "subagent:" with its id. */
  selected: string | null
  scope: 'all' | 'turn'
  turnId: string | null
}

/** A pane. The fields from `aiSubagentPane` on are missing until they are first written. */
export interface LayoutLeaf {
  kind: 'terminal'
  id: string
  binding: PaneBinding | null
  scriptId: string | null
  titleOverride: string | null
  /** The pane's bindings in other environments; null without any. */
  envBindings: Record<string, PaneBinding> | null
  /** The environment to which the person pinned this pane, regardless of the tab's. */
  pinnedEnvId: string | null
  aiSubagentPane?: AiSubagentPaneState | null
  pullRequestTab?: string
  pullRequestViewedFiles?: { headSha: string; paths: string[] } | null
  pullRequestDiffLayout?: { treeSize: number; fileListMode: string } | null
  pullRequestChat?: { open: boolean; size: number } | null
  /** Former name of `pullRequestChat`. */
  pullRequestSemanticChat?: { open: boolean; size: number } | null
  pullRequestReviewDrafts?: Record<string, unknown>[]
  gitCommitSplit?: Record<string, unknown> | null
  taskBoardSubTasks?: boolean
  terminalViewMode?: 'raw' | 'blocks'
  terminalFoldedBlocks?: string[]
}

/** At least two panes, shown as tabs in the same place. */
export interface LayoutStack {
  kind: 'stack'
  id: string
  panes: LayoutLeaf[]
  activeIndex: number
}

/** "horizontal" places the children side by side, "vertical" one above the other. */
export type SplitDirection = 'horizontal' | 'vertical'
export interface LayoutSplit {
  kind: 'split'
  id: string
  direction: SplitDirection
  /** Share of the first child, between 0 and 1. */
  ratio: number
  first: LayoutNode
  second: LayoutNode
}

export type DropZone = 'header' | 'center' | 'left' | 'right' | 'top' | 'bottom'

/** A pane's edges and centre, with the tab as a square of size 1. */
export interface PaneRect {
  paneId: string
  left: number
  top: number
  right: number
  bottom: number
  centerX: number
  centerY: number
}
