export interface ExtensionInboxOccurrence {
  installationId: string
  extensionId: string
  extensionName: string
  projectId: string | null
  /** Identifies the event's subject. A later event with the same id replaces this one. */
  sourceId: string
  occurrenceId: string
  /** Increases when the event's text changes. */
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
