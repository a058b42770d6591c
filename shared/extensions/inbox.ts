export interface ExtensionInboxOccurrence {
  installationId: string
  extensionId: string
  extensionName: string
  projectId: string | null
  /** What it is about; a later event of the same source takes its place. */
  sourceId: string
  occurrenceId: string
  /** Rises when the same event is told with another text. */
  sequence: number
  eventKind: string
  eventLabel: string
  urgency: 'needsYou' | 'update'
  title: string
  subtitle: string
  paneId: string | null
  linkId?: string
  atMs: number
}

export type ExtensionNotificationMode = 'off' | 'inbox' | 'notify' | 'inherit'
export interface ExtensionNotificationRuleSet {
  installationId: string
  extensionName: string
  revision: number
  entries: {
    eventKind: string
    eventLabel: string
    global?: ExtensionNotificationMode
    project?: ExtensionNotificationMode
  }[]
}
