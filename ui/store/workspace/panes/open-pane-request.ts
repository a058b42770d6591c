import type { DropZone } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import type { TaskSeed } from '@/model/tasks/task-drafts.ts'
import type { OverlayType, PaneAddress } from '@/model/workspace/state.ts'
import type { PaneActivation } from './pane-activation.ts'
import type { PullRequestOpenOptions } from './pane-view-state.ts'

/** A place that a person chose: a pane, or a tab that has none yet. */
export interface PaneTarget {
  tabId: string
  paneId?: string
  /** Changes what the pane shows, where else a further pane would open beside it. */
  replace?: boolean
}
export interface OverlayPlacement {
  mode: 'paneOverlay'
  /** The pane that is covered. */
  host: { paneId: string }
  overlayType: OverlayType
}
/** Where a new pane goes. */
export type PanePlacement =
  | { mode: 'activeTab'; fallbackZone?: DropZone; defaultTemplateGate?: boolean }
  | { mode: 'dedicated' | 'newTab' }
  | { mode: 'paneTarget'; target: PaneTarget }
  | OverlayPlacement

export interface OpenPaneRequest {
  binding: PaneBinding
  placement: PanePlacement
  /** Which panes that are open already may answer the request. */
  reuse?: {
    anyOpenPane?: boolean
    dedicated?: boolean
    git?: boolean
    ai?: boolean
    /** Somebody may be in the middle of something in the one that would answer: gives another, or null for a new pane. */
    findFree?: (found: PaneAddress) => PaneAddress | null
  }
  /** False leaves the person where they are, if a tab of its own is opened. */
  focus?: boolean
  activation?: PaneActivation
  /** The pane that asked. */
  source?: PaneAddress
  /** What a new pane runs starts by itself unless told otherwise. */
  effects?: { autoRunCommand?: 'never' }
  /** Gives a shell its row in the explorer: in any case, or only when a pane is made for it. */
  rememberShell?: { binding: ShellBinding; when: 'beforeCommit' | 'onCreate' | 'always' }
  /** An open pane is shown as the request wants it. */
  retargetOnHit?: boolean

  // Read by the hooks of one kind.
  /** Absent for a new thread. */
  callerThreadId?: string
  /** The project whose pane with an agent may take the request. */
  aiProjectCwd?: string
  pullRequestOptions?: PullRequestOpenOptions
  /** What a new task starts with. */
  taskSeed?: TaskSeed
}
/** How a pane was come by: found, made in a tab of its own or beside others, or laid over them. */
export type OpenPaneVia =
  | 'anyOpenPane'
  | 'dedicated'
  | 'gitReuse'
  | 'aiReuse'
  | 'created'
  | 'placed'
  | 'paneOverlay'
  | 'glance'
export interface OpenedPane extends PaneAddress {
  created: boolean
  via: OpenPaneVia
}
export type OpenPane = (request: OpenPaneRequest) => Promise<OpenedPane | null>
