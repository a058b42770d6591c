/** A backend command: what the page sends and what the backend answers. */
export interface Command<Payload, Result> {
  payload: Payload
  result: Result
}
