/** How a middle click or similar gesture opens panes: in a new tab, which gets the focus or stays in the background. */
export interface PaneActivation {
  focus: boolean
}

let current: PaneActivation | null = null

export function getCurrentPaneActivation(): PaneActivation | null {
  return current
}
/** Calls `open`, and activates all panes that it opens before its first `await` in the given way. */
export function withPaneActivation<T>(activation: PaneActivation, open: () => T): T {
  const previous = current
  current = activation
  try {
    return open()
  } finally {
    current = previous
  }
}
