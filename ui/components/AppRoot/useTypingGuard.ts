import { useEventListener } from '@vueuse/core'
import { isKitDialogOpen } from '@/commands/shortcuts/modal-tracker.ts'
import { isExpected } from '@/commands/shortcuts/typing-ahead.ts'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

/** Keys that follow each other quicker come from a hand that types on. */
const PAUSE_MS = 600

/** What was meant for a text. Enter ends a line only in a terminal; elsewhere it asks for something, such as the dialog that comes. */
function isTyped({ altKey, ctrlKey, key, metaKey, target }: KeyboardEvent): boolean {
  if (altKey || ctrlKey || metaKey || !isEditableElement(target)) return false
  if (key === 'Enter') return (target as Element).closest('.xterm') !== null
  return key.length === 1 || key === 'Backspace'
}

/** When a text was last written on; what asks for something ends that. */
let typedAt = -Infinity
const LONGEST_WAIT_MS = 8000

/** A question that took its time waits with its dialog for the end of what somebody writes by then. */
export async function untilTypingRests(): Promise<void> {
  const start = performance.now()
  while (performance.now() - typedAt < PAUSE_MS && performance.now() - start < LONGEST_WAIT_MS)
    await new Promise(done => setTimeout(done, PAUSE_MS / 4))
}

/**
 * A question may come while somebody writes elsewhere, as it takes a while to find out what it must say. What they write on
 * is no answer: it is left out until they pause.
 */
export function useTypingGuard(): void {
  let isSurprised = false

  useEventListener(
    window,
    'keydown',
    event => {
      const { timeStamp } = event
      if (isSurprised && timeStamp - typedAt < PAUSE_MS) {
        typedAt = timeStamp
        event.preventDefault()
        event.stopImmediatePropagation()
        return
      }
      isSurprised = false
      if (event.key !== 'Shift') typedAt = isTyped(event) ? timeStamp : -Infinity
    },
    { capture: true },
  )
  useEventListener(
    window,
    'pointerdown',
    () => {
      typedAt = -Infinity
      isSurprised = false
    },
    { capture: true },
  )
  useEventListener(document, 'focusin', ({ relatedTarget, target, timeStamp }) => {
    const dialog = (target as Element).closest('[role="dialog"], [role="alertdialog"]')
    if (!dialog || (relatedTarget instanceof Node && dialog.contains(relatedTarget))) return
    isSurprised = timeStamp - typedAt < PAUSE_MS && isKitDialogOpen() && !isExpected(dialog)
  })
}
