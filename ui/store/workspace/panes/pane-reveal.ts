import { shallowReactive, toRaw } from 'vue'

/** Asks a pane, drawn or not, to bring a part of itself into view once it can. */
export interface PaneRevealRequest {
  /** Such as "attention" or "lastTurn"; the pane's view knows it. */
  target: string
  focus: boolean
  onRevealed?: () => void
}
const requests = new WeakMap<object, Map<string, PaneRevealRequest>>()

/** The one request that each pane may have, by the pane's id. */
export function getPaneRevealRequests(state: object): Map<string, PaneRevealRequest> {
  const owner = toRaw(state)
  const known = requests.get(owner) ?? shallowReactive(new Map<string, PaneRevealRequest>())
  requests.set(owner, known)
  return known
}
export function requestPaneReveal(
  state: object,
  paneId: string,
  target: string,
  focus = false,
  onRevealed?: () => void,
): void {
  getPaneRevealRequests(state).set(paneId, { target, focus, onRevealed })
}
