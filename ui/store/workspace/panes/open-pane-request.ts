import type { DropZone } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import type { TaskSeed } from '@/model/tasks/task-drafts.ts'
import type { OverlayType, PaneAddress } from '@/model/workspace/state.ts'
import type { PaneActivation } from './pane-activation.ts'
import type { PullRequestOpenOptions } from './pane-view-state.ts'

/** A chosen place: a pane, or an empty tab. */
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
  /** The open panes that may be reused instead of a new one. */
  reuse?: {
    anyOpenPane?: boolean
    dedicated?: boolean
    git?: boolean
    ai?: boolean
    /** Called if the found pane may be busy with something unfinished: returns another one, or null for a new pane. */
    findFree?: (found: PaneAddress) => PaneAddress | null
  }
  /** With false, a new tab is opened in the background. */
  focus?: boolean
  activation?: PaneActivation
  source?: PaneAddress
  /** A new pane starts its command unless this is "never". */
  effects?: { autoRunCommand?: 'never' }
  /** Adds the shell's row to the explorer: always, or only if a new pane is created. */
  rememberShell?: { binding: ShellBinding; when: 'beforeCommit' | 'onCreate' | 'always' }
  /** A reused pane takes over the request's binding, for example its branches. */
  retargetOnHit?: boolean

  // The fields below are read by the hooks of one kind of pane.
  callerThreadId?: string
  /** The project whose AI pane may be reused. */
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
