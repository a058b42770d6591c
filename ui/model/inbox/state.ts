type Open = Record<string, unknown>

/** What needs the person. */
export interface InboxAreaState {
  inbox: Open | null
}

export function defaultInboxAreaState(): InboxAreaState {
  return {
    inbox: null,
  }
}
