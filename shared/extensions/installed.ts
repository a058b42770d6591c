import type { ExtensionLookupDescriptor } from './settings.ts'

export interface ExtensionPane {
  id: string
  title: string
  icon?: string
}
export interface ExtensionCommand {
  id: string
  title: string
  icon?: string
}
export interface ExtensionRailItem {
  id: string
  title: string
  icon?: string
  placement?: 'top' | 'bottom'
  action: { kind: 'panel' } | { kind: 'command'; command: string }
  /** Present when the extension draws the face of the button. */
  entry?: string
  /** Whether the extension draws what is shown beside the button. */
  tooltip?: boolean
}

export type ExtensionStatus =
  | { kind: 'enabled' | 'disabled' | 'needsApproval' }
  | { kind: 'broken'; message: string }
  | { kind: 'incompatible'; minOrvoVersion: string }

export type ExtensionSetup =
  | { kind: 'schema'; fields: { key: string; scope: 'global' | 'account' }[] }
  | { kind: 'custom' }

export interface InstalledExtension {
  /** Given when it was installed; the key of everything that is kept for it. */
  installationId: string
  /** Its own name, the same for everybody. */
  extensionId: string
  name: string
  version: string
  description?: string
  status: ExtensionStatus
  /** Received but not active yet. */
  pendingUpdate?: { version: string; needsApproval: boolean }
  needsSetup: boolean
  setup?: ExtensionSetup
  linkedPath?: string
  linkError?: string
  panes: ExtensionPane[]
  railItems: ExtensionRailItem[]
  commands: ExtensionCommand[]
  projectsGranted: boolean
  /** Present when links from projects to the provider's objects mean something to it. */
  links?: { lookup?: ExtensionLookupDescriptor }
}

export type ExtensionsState =
  | { kind: 'off' | 'starting' | 'ready' }
  | { kind: 'unavailable'; message: string }

export interface ExtensionSchedule {
  id: string
  lastRunAt: number | null
  lastOutcome?: 'ok' | 'error' | 'cancelled'
  /** Null while it is paused. */
  nextDueAt: number | null
}
export interface ExtensionLogEntry {
  id: string
  level: string
  message: string
}
