import type { InboxTriageState } from './triage-state.ts'

/** What waits for the person. */
export interface InboxAreaState {
  /** Null until something was stored or seen. */
  inbox: InboxTriageState | null
  /** Of the pane beside the list that lies in the workspace: it can't be drawn in both places. */
  inboxPaneId: string | null
  /** Whose rules the settings of the inbox show; null for those of all projects. */
  inboxSettingsProjectId: string | null
}

export function defaultInboxAreaState(): InboxAreaState {
  return { inbox: null, inboxPaneId: null, inboxSettingsProjectId: null }
}
