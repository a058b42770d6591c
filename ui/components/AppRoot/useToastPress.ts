import { useEventListener } from '@vueuse/core'

const TOASTS = '.velmora-toast-overlay'
const FIELDS = 'input, textarea, [contenteditable="true"]'

/** A notice may come to lie over the field that somebody presses: they write there, not to the notice. */
export function useToastPress(): void {
  function letThrough(event: MouseEvent): void {
    const target = event.target as Element
    const toast = target.closest<HTMLElement>(`${TOASTS} li`)
    if (!toast || target.closest('button, a')) return
    const below = document
      .elementsFromPoint(event.clientX, event.clientY)
      .find(element => !element.closest(TOASTS))
    const field = below?.closest<HTMLElement>(FIELDS)
    // A finger doesn't rest there: the keyboard in a notice would only keep that from going.
    if (field || matchMedia('(pointer: coarse)').matches) event.preventDefault()
    if (!field) return
    Object.assign(toast.style, { pointerEvents: 'none', opacity: 0.3 })
    field.focus()
    // It waits for as long as the pointer is over it.
    toast.closest(TOASTS)!.dispatchEvent(new FocusEvent('focusout'))
  }
  useEventListener(document, 'mousedown', letThrough, { capture: true })
}
