import type { DropZone } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import type { TaskSeed } from '@/model/tasks/task-drafts.ts'
import type { OverlayType, PaneAddress } from '@/model/workspace/state.ts'
import type { PaneActivation } from './pane-activation.ts'
import type { PullRequestOpenOptions } from './pane-view-state.ts'

/** Place to open a pane: an existing pane, or an empty tab. */
export interface PaneTarget {
  tabId: string
  paneId?: string
  replace?: boolean
}
export interface OverlayPlacement {
  mode: 'paneOverlay'
  host: { paneId: string }
  overlayType: OverlayType
}
export type PanePlacement =
  | { mode: 'activeTab'; fallbackZone?: DropZone; defaultTemplateGate?: boolean }
  | { mode: 'dedicated' | 'newTab' }
  | { mode: 'paneTarget'; target: PaneTarget }
  | OverlayPlacement

export interface OpenPaneRequest {
  binding: PaneBinding
  placement: PanePlacement
  /** Kinds of open panes that may be used instead of a new one. */
  reuse?: {
    anyOpenPane?: boolean
    dedicated?: boolean
    git?: boolean
    ai?: boolean
    /** Called if an open pane was found that may be busy. Returns the pane to use, or null for a new one. */
    findFree?: (found: PaneAddress) => PaneAddress | null
  }
  /** Whether the pane gets the focus. If false, a new tab is opened in the background. */
  focus?: boolean
  activation?: PaneActivation
  source?: PaneAddress
  /** With "never", a new pane doesn't start its command. */
  effects?: { autoRunCommand?: 'never' }
  /** Adds the terminal to the explorer. `when` limits that, for example to newly created panes. */
  rememberShell?: { binding: ShellBinding; when: 'beforeCommit' | 'onCreate' | 'always' }
  /** Whether an open pane that is reused changes to what was requested, for example to other branches. */
  retargetOnHit?: boolean

  // Each of these fields is only read for one kind of pane.
  callerThreadId?: string
  /** Folder of the project whose AI pane may be reused. */
  aiProjectCwd?: string
  pullRequestOptions?: PullRequestOpenOptions
  taskSeed?: TaskSeed
}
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
