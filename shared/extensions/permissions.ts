import type { ExtensionCommand, ExtensionPane, ExtensionRailItem } from './installed.ts'

export type PipelineChannel = 'ci' | 'cd'

export interface NetworkPermission {
  origin: string
  methods: string[]
}
/** A secret of the settings that Orvo adds to requests; the extension never sees it. */
export interface CredentialPermission {
  scope: 'global' | 'account'
  /** The settings field that holds it. */
  field: string
  origin: string
  methods: string[]
  header: string
  prefix: string
}
export interface SchedulePermission {
  id: string
  intervalSeconds: number
}

/** All that an extension may reach and adds to the application; it is granted as a whole. */
export interface ExtensionPermissions {
  network: NetworkPermission[]
  credentials: CredentialPermission[]
  externalLinks?: { origin: string }[]
  projects: boolean
  notifications: boolean
  background: boolean
  schedules: SchedulePermission[]
  panes: ExtensionPane[]
  railItems?: ExtensionRailItem[]
  pipelines?: { channel: PipelineChannel }[]
  commands: ExtensionCommand[]
  eventKinds: { id: string; label: string }[]
}

/** What a person reads before a package may run. */
export interface ExtensionReview {
  name: string
  version: string
  update: boolean
  downgrade: boolean
  /** The version of Orvo that it needs, when this one is older. */
  incompatible?: string
  added: ExtensionPermissions
  removed: ExtensionPermissions
  requested: ExtensionPermissions
  /** Stands for every byte of the package: only what was reviewed is approved. */
  reviewDigest: string
}
export interface PendingExtension {
  pendingId: string
  review: ExtensionReview
}
