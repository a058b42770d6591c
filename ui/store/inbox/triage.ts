import { markRaw } from 'vue'
import type { InboxAreaState } from '@/model/inbox/state.ts'
import { EMPTY_TRIAGE, type InboxTriageState } from '@/model/inbox/triage-state.ts'

type Holder = Pick<InboxAreaState, 'inbox'>

export function changeTriage(state: Holder, change: Partial<InboxTriageState>): void {
  state.inbox = markRaw({ ...(state.inbox ?? EMPTY_TRIAGE), ...change })
}
/** Call when another part of the window is opened over the inbox. */
export function closeInbox(state: Holder): void {
  if (state.inbox?.open) changeTriage(state, { open: false })
}
