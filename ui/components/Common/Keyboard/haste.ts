import { announce } from '@/platform/announcer.ts'

/** Who presses again later has seen what stands there now. */
export const SETTLE_MS = 400
/** So long it may take to see that the same keys do something else by now. */
export const READ_MS = 1000
/** Between two letters of a sentence people rest for less. */
export const PAUSE_MS = 600

/** Presses the button that has the keyboard. */
export const isPressKey = ({ key }: KeyboardEvent): boolean => key === 'Enter' || key === ' '

/** Stops a key that was pressed before anybody can have read the question. The dialog says so (app.css): it looks as if nothing happened. */
export function refuseUnread(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
  const dialog = (event.target as Element).closest<HTMLElement>('[role="dialog"], [role="alertdialog"]')
  if (!dialog || event.repeat) return
  dialog.dataset.tooSoon = ''
  announce('Too soon to answer. Press the key again.')
  // It stands there until they do anything else: the next key may be heard, and the dialog stay for its work.
  const options = { capture: true }
  function end(next: Event): void {
    if (next instanceof KeyboardEvent && next.repeat) return
    delete dialog!.dataset.tooSoon
    removeEventListener('keydown', end, options)
    removeEventListener('pointerdown', end, options)
  }
  addEventListener('keydown', end, options)
  addEventListener('pointerdown', end, options)
}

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
    refuseUnread(event)
  }
}

/**
 * For what goes away once its work is done: Enter, or Ctrl+Enter, pressed again and again as nothing seems to happen, isn't for
 * what stands there next. Who has done anything else since means it.
 */
export function ignoreNextEnter(): void {
  const options = { capture: true }
  let until = Infinity
  requestAnimationFrame(() => setTimeout(() => (until = performance.now() + 2 * READ_MS)))
  function hear(event: KeyboardEvent): void {
    if (!event.isTrusted || event.key === 'Control' || event.key === 'Meta') return
    if (event.key !== 'Enter' || event.timeStamp > until) return end()
    until = Math.max(until, event.timeStamp + READ_MS)
    event.preventDefault()
    event.stopPropagation()
  }
  function end(): void {
    removeEventListener('keydown', hear, options)
    removeEventListener('pointerdown', end, options)
  }
  addEventListener('keydown', hear, options)
  addEventListener('pointerdown', end, options)
}
