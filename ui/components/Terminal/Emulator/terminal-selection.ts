import type { Terminal } from '@xterm/xterm'

const changing = new WeakSet<Terminal>()

/** Changes what is selected without the person having chosen it. */
export function selectProgrammatically(terminal: Terminal, change: () => void): void {
  changing.add(terminal)
  try {
    change()
  } finally {
    changing.delete(terminal)
  }
}
/** For those who hear that the selection changes. */
export const isProgrammaticSelection = (terminal: Terminal) => changing.has(terminal)
