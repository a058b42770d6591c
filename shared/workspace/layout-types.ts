import type { PaneBinding } from './pane-binding-types.ts'

/** A tab's tree of panes. */
export type LayoutNode = LayoutLeaf | LayoutStack | LayoutSplit

/** The panel of an agent's helpers beside its thread. */
export interface AiSubagentPaneState {
  open: boolean
  /** Share of the pane in percent; null until it was changed. */
  size: number | null
  /** A helper or a task, such as "subagent:" and its id. */
  selected: string | null
  scope: 'all' | 'turn'
  turnId: string | null
}

/** One pane. The fields from `aiSubagentPane` on are absent until first written. */
export interface LayoutLeaf {
  kind: 'terminal'
  id: string
  binding: PaneBinding | null
  /** Mirrors the script id of a script binding. */
  scriptId: string | null
  titleOverride: string | null
  /** Bindings parked per environment; null when there are none. */
  envBindings: Record<string, PaneBinding> | null
  /** Kept there by the person, whatever is chosen for the tab. */
  pinnedEnvId: string | null
  aiSubagentPane?: AiSubagentPaneState | null
  pullRequestTab?: string
  pullRequestViewedFiles?: { headSha: string; paths: string[] } | null
  pullRequestDiffLayout?: { treeSize: number; fileListMode: string } | null
  pullRequestChat?: { open: boolean; size: number } | null
  /** Older name of `pullRequestChat`. */
  pullRequestSemanticChat?: { open: boolean; size: number } | null
  pullRequestReviewDrafts?: Record<string, unknown>[]
  pullRequestReviewSubmittedFingerprint?: string | null
  gitCommitSplit?: Record<string, unknown> | null
  taskBoardSubTasks?: boolean
  terminalViewMode?: 'raw' | 'blocks'
  terminalFoldedBlocks?: string[]
}

/** Panes shown as tabs in one place; at least two. */
export interface LayoutStack {
  kind: 'stack'
  id: string
  panes: LayoutLeaf[]
  activeIndex: number
}

/** "horizontal" puts the children side by side, "vertical" one above the other. */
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

/** Edges and centre of a pane in the unit square of its tab. */
export interface PaneRect {
  paneId: string
  left: number
  top: number
  right: number
  bottom: number
  centerX: number
  centerY: number
}
