import { shallowReactive, toRaw } from 'vue'

/** Asks a pane to scroll to a part of its content, as soon as it is mounted and ready. */
export interface PaneRevealRequest {
  /** The part, such as "attention" or "lastTurn", as defined by the pane's component. */
  target: string
  focus: boolean
  onRevealed?: () => void
}
const requests = new WeakMap<object, Map<string, PaneRevealRequest>>()

/** Pending requests by pane id, at most one each. */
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
