import type { ExtensionCommand, ExtensionPane, ExtensionRailItem } from './installed.ts'

export type PipelineChannel = 'ci' | 'cd'

export interface NetworkPermission {
  origin: string
  methods: string[]
}
/** A secret from the settings that Orvo adds to requests. The extension never sees it. */
export interface CredentialPermission {
  scope: 'global' | 'account'
  /** The settings field with the secret. */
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

/** All rights of an extension and everything that it adds to the application. They are granted as a whole. */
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

/** The data that a person reviews before a package may run. */
export interface ExtensionReview {
  name: string
  version: string
  update: boolean
  downgrade: boolean
  /** The required version of Orvo, if this one is older. */
  incompatible?: string
  added: ExtensionPermissions
  removed: ExtensionPermissions
  requested: ExtensionPermissions
  /** Hash of the whole package, so that only what was reviewed is approved. */
  reviewDigest: string
}
export interface PendingExtension {
  pendingId: string
  review: ExtensionReview
}
