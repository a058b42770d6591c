let commandedAt = -Infinity
export function noteTerminalKey({ key, target, timeStamp }: KeyboardEvent): void {
  if (key === 'Enter' && (target as Element).closest('[data-terminal-surface]')) commandedAt = timeStamp
}
/** When somebody last gave a command in a terminal, by the clock of the page: what a pane learns then may come of that. */
export const lastCommandAt = (): number => commandedAt
