const TERMINALS = '[data-terminal-surface]'
let commandedAt = -Infinity
globalThis.document?.addEventListener(
  'keydown',
  ({ key, target, timeStamp }) => {
    if (key === 'Enter' && (target as Element).closest(TERMINALS)) commandedAt = timeStamp
  },
  { capture: true, passive: true },
)
/** When somebody last gave a command in a terminal, by the clock of the page: what a pane learns then may come of that. */
export const lastCommandAt = (): number => commandedAt
