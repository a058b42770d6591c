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
  /** Set if the extension draws the button itself. */
  entry?: string
  /** Whether the extension draws the button's tooltip. */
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
  /** Created at the installation. Everything stored for the extension uses this id. */
  installationId: string
  /** The package name, the same for everybody. */
  extensionId: string
  name: string
  version: string
  description?: string
  status: ExtensionStatus
  /** A new version that isn't active yet. */
  pendingUpdate?: { version: string; needsApproval: boolean }
  needsSetup: boolean
  setup?: ExtensionSetup
  linkedPath?: string
  linkError?: string
  panes: ExtensionPane[]
  railItems: ExtensionRailItem[]
  commands: ExtensionCommand[]
  projectsGranted: boolean
  /** Set if the extension supports links from projects to objects of its provider. */
  links?: { lookup?: ExtensionLookupDescriptor }
}

export type ExtensionsState =
  | { kind: 'off' | 'starting' | 'ready' }
  | { kind: 'unavailable'; message: string }

export interface ExtensionSchedule {
  id: string
  lastRunAt: number | null
  lastOutcome?: 'ok' | 'error' | 'cancelled'
  /** Null while paused. */
  nextDueAt: number | null
}
export interface ExtensionLogEntry {
  id: string
  level: string
  message: string
}
