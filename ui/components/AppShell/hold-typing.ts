import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { takeKeyboardFromPage } from '@/platform/guest-views.ts'

/** A dialog that isn't there by then has failed to load. */
const PATIENCE_MS = 3000
/** What closes at the same time may give the keyboard back to where it was, and the dialog takes it again. */
const SETTLE_MS = 100

/**
 * What is typed between the call for a dialog and its field is meant for that field, not for the one behind. Gives back
 * what ends the waiting.
 */
export function holdTypingForDialog(): () => void {
  let held = ''
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const end = () => listening.abort()
  let settling: ReturnType<typeof setTimeout> | undefined

  function hold(event: KeyboardEvent): void {
    const { altKey, ctrlKey, isComposing, key, metaKey } = event
    if (altKey || ctrlKey || metaKey || isComposing) return
    // There already, the dialog gets what was held and then this key.
    if (isInDialog()) return give()
    if (key.length === 1) held += key
    else if (key === 'Backspace') held = held.slice(0, -1)
    // Nor may the field behind be sent.
    else if (key !== 'Enter') return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const isInDialog = () => !!document.activeElement?.closest('[role="dialog"], [role="alertdialog"]')
  function give(): void {
    if (!held || !isEditableElement(document.activeElement)) return
    const text = held
    held = ''
    document.execCommand('insertText', false, text)
  }
  function handOver(): void {
    if (listening.signal.aborted || !isInDialog()) return
    end()
    give()
  }
  function awaitField(): void {
    clearTimeout(settling)
    settling = setTimeout(handOver, SETTLE_MS)
  }
  takeKeyboardFromPage()
  window.addEventListener('keydown', hold, options)
  window.addEventListener('focusin', awaitField, options)
  setTimeout(end, PATIENCE_MS)
  return end
}
