/** Who presses again later has seen what stands there now. */
export const SETTLE_MS = 400
/** So long it may take to see that the same keys do something else by now. */
export const READ_MS = 1000

/** Presses the button that has the keyboard. */
export const isPressKey = ({ key }: KeyboardEvent): boolean => key === 'Enter' || key === ' '

/**
 * For a question that has just appeared: stops the keys that were meant for what stood there before.
 * Who writes on is heard once their hands have rested. `isAnswer` names the keys that would do something there.
 */
export function createHasteFilter(
  isAnswer: (event: KeyboardEvent) => boolean,
  settleMs = SETTLE_MS,
): (event: KeyboardEvent) => void {
  let since = performance.now()
  // Nobody has seen it before it is painted, which takes its time on a busy computer.
  requestAnimationFrame(() => setTimeout(() => (since = performance.now())))
  return event => {
    if (!event.isTrusted || event.timeStamp - since > settleMs) return
    if (!isAnswer(event)) return
    if (/^\D$/.test(event.key)) since = event.timeStamp
    event.preventDefault()
    event.stopPropagation()
  }
}

/**
 * For what goes away once its work is done: a second Enter, or Ctrl+Enter, isn't for what stands there next. Who has pressed
 * another key since means it.
 */
export function ignoreNextEnter(): void {
  const ignore = createHasteFilter(({ key }) => key === 'Enter', READ_MS)
  const hear = (event: KeyboardEvent) =>
    ['Enter', 'Control', 'Meta'].includes(event.key) ? ignore(event) : end()
  const end = () => removeEventListener('keydown', hear, { capture: true })
  addEventListener('keydown', hear, { capture: true })
  setTimeout(end, 2 * READ_MS)
}
