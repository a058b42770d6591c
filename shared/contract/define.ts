/** A backend command, with what the page sends and what the backend returns. */
export interface Command<Payload, Result> {
  payload: Payload
  result: Result
}
