// What is left for Git, PullRequest, Inbox and Terminal, until they need no times for keys any more.

export const SETTLE_MS = 400
export const READ_MS = 1000
export const PAUSE_MS = 600

/** Presses the button that has the keyboard. */
export const isPressKey = ({ key }: KeyboardEvent): boolean => key === 'Enter' || key === ' '

/** Stops the keys that `isAnswer` names until a question has stood for `settleMs`. */
export function createHasteFilter(
  isAnswer: (event: KeyboardEvent) => boolean,
  settleMs = SETTLE_MS,
): (event: KeyboardEvent) => void {
  const since = performance.now()
  return event => {
    if (!event.isTrusted || event.timeStamp - since > settleMs || !isAnswer(event)) return
    event.preventDefault()
    event.stopPropagation()
  }
}
