import { keepForField } from '@/commands/shortcuts/typing-ahead.ts'
import { isWriting, PAUSE_MS } from '@/platform/hand.ts'
import { focusField } from './editor-focus.ts'
import { canHoldFocus } from './menu-focus.ts'

/**
 * For a dialog that comes by itself while somebody writes. It has the keyboard, but none of its buttons has: what they write
 * on is kept for their field, and until their hands rest no key says anything to the question.
 */
export function createSentenceKeeper(): {
  onOpenAutoFocus: (event: Event) => void
  onCloseAutoFocus: (event: Event) => void
} {
  let dialog: HTMLElement | null = null
  let field: HTMLElement | null = null
  let text = ''
  let writtenAt = 0
  function hear(event: KeyboardEvent): void {
    const { altKey, ctrlKey, key, metaKey, timeStamp } = event
    // By hand they went on to what the question offers.
    if (document.activeElement !== dialog) return
    const isText = (key.length === 1 || key === 'Backspace') && !altKey && !ctrlKey && !metaKey
    if (!isText && timeStamp - writtenAt > PAUSE_MS) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!isText) return
    writtenAt = timeStamp
    text = key === 'Backspace' ? text.slice(0, -1) : text + key
  }
  return {
    onOpenAutoFocus(event) {
      field = isWriting() ? (document.activeElement as HTMLElement) : null
      if (!field) return
      event.preventDefault()
      dialog = event.target as HTMLElement
      text = ''
      writtenAt = performance.now()
      addEventListener('keydown', hear, { capture: true })
      dialog.focus()
    },
    onCloseAutoFocus(event) {
      removeEventListener('keydown', hear, { capture: true })
      if (!field || !canHoldFocus(field)) return
      event.preventDefault()
      keepForField(field, text)
      focusField(field)
      field = null
    },
  }
}
