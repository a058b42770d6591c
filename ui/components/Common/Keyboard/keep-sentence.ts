import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { keepForField, takeTypedAhead } from '@/commands/shortcuts/typing-ahead.ts'
import { isWriting, PAUSE_MS } from '@/platform/hand.ts'
import { focusField } from './editor-focus.ts'
import { READ_MS } from './haste.ts'
import { canHoldFocus } from './menu-focus.ts'

const FIELDS = 'input, textarea, [contenteditable="true"]'

/**
 * For a dialog that comes while somebody writes, or is about to. It has the keyboard, but none of its buttons has: what they
 * write on is kept for their field, and until their hands rest no key says anything to the question.
 */
export function createSentenceKeeper(): {
  onOpenAutoFocus: (event: Event) => void
  onCloseAutoFocus: (event: Event) => void
} {
  let dialog: HTMLElement | null = null
  let field: HTMLElement | null = null
  let isKept = false
  let text = ''
  let openedAt = 0
  let writtenAt = 0
  /**
   * The sentence begins before anybody can have read the question. What has a place of its own for the keyboard, such as a
   * drawing or a field, has a use for letters.
   */
  function isFirstLetter({ key, timeStamp }: KeyboardEvent): boolean {
    const isSoon = key !== 'Backspace' && key !== ' ' && timeStamp - openedAt < READ_MS
    const holder = document.activeElement
    const isAtQuestion = holder === dialog || (holder?.matches('button') && dialog!.contains(holder))
    return isSoon && !!isAtQuestion && !dialog!.querySelector(FIELDS)
  }
  function hear(event: KeyboardEvent): void {
    const { altKey, ctrlKey, key, metaKey, timeStamp } = event
    const isText = (key.length === 1 || key === 'Backspace') && !altKey && !ctrlKey && !metaKey
    if (!isKept && isText && isFirstLetter(event)) {
      isKept = true
      text = takeTypedAhead()
      dialog!.focus()
    }
    // By hand they went on to what the question offers.
    if (!isKept || document.activeElement !== dialog) return
    if (!isText && timeStamp - writtenAt > PAUSE_MS) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!isText) return
    writtenAt = timeStamp
    text = key === 'Backspace' ? text.slice(0, -1) : text + key
  }
  return {
    onOpenAutoFocus(event) {
      const holder = document.activeElement as HTMLElement
      field = isWriting() || isEditableElement(holder) ? holder : null
      if (!field) return
      dialog = event.target as HTMLElement
      text = ''
      openedAt = writtenAt = performance.now()
      addEventListener('keydown', hear, { capture: true })
      isKept = isWriting()
      if (!isKept) return
      event.preventDefault()
      dialog.focus()
    },
    onCloseAutoFocus(event) {
      removeEventListener('keydown', hear, { capture: true })
      if (!isKept || !field || !canHoldFocus(field)) return
      event.preventDefault()
      keepForField(field, text)
      focusField(field)
      field = null
    },
  }
}
