import { shallowReactive, toRaw } from 'vue'

/** Asks a pane to scroll to a part of its content. The pane does so as soon as it is mounted and ready. */
export interface PaneRevealRequest {
  /** Names the part, such as "attention" or "lastTurn". The pane's component defines these names. */
  target: string
  focus: boolean
  onRevealed?: () => void
}
/** Names a run in the pane of its automation. */
export const runTarget = (executionId: string): string => `run:${executionId}`

const requests = new WeakMap<object, Map<string, PaneRevealRequest>>()

/** Returns the requests that panes haven't carried out yet, by pane id. Each pane has at most one. */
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
