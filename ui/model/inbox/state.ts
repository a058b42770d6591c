import type { InboxTriageState } from './triage-state.ts'

export interface InboxAreaState {
  /** Null until something was stored or an item was seen. */
  inbox: InboxTriageState | null
  /** The pane of the workspace that the inbox shows beside its list. It can only be drawn in one place. */
  inboxPaneId: string | null
  inboxSettingsProjectId: string | null
}

export function defaultInboxAreaState(): InboxAreaState {
  return { inbox: null, inboxPaneId: null, inboxSettingsProjectId: null }
}
