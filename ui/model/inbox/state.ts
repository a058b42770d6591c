/** What waits for the person. */
export interface InboxAreaState {}

export function defaultInboxAreaState(): InboxAreaState {
  return {}
}
