/** How a gesture wants things opened, such as a middle click: in a new tab, shown at once or not. */
export interface PaneActivation {
  focus: boolean
}

let current: PaneActivation | null = null

export function getCurrentPaneActivation(): PaneActivation | null {
  return current
}
/** Holds for everything that is opened while the callback runs. */
export function withPaneActivation<T>(activation: PaneActivation, open: () => T): T {
  const previous = current
  current = activation
  try {
    return open()
  } finally {
    current = previous
  }
}
