/** How a gesture such as a middle click opens panes: in a new tab, focused or in the background. */
export interface PaneActivation {
  focus: boolean
}

let current: PaneActivation | null = null

export function getCurrentPaneActivation(): PaneActivation | null {
  return current
}
/** Applies to all panes that `open` opens synchronously. */
export function withPaneActivation<T>(activation: PaneActivation, open: () => T): T {
  const previous = current
  current = activation
  try {
    return open()
  } finally {
    current = previous
  }
}
