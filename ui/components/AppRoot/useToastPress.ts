import { useEventListener } from '@vueuse/core'

const TOASTS = '.velmora-toast-overlay'
const FIELDS = 'input, textarea, [contenteditable="true"]'

/** A toast may cover a text field just before it is clicked. The click then focuses the field instead. */
export function useToastPress(): void {
  function letThrough(event: MouseEvent): void {
    const target = event.target as Element
    const toast = target.closest<HTMLElement>(`${TOASTS} li`)
    if (!toast || target.closest('button, a')) return
    const below = document
      .elementsFromPoint(event.clientX, event.clientY)
      .find(element => !element.closest(TOASTS))
    const field = below?.closest<HTMLElement>(FIELDS)
    // On a touch device, focusing the toast would only stop its timer.
    if (field || matchMedia('(pointer: coarse)').matches) event.preventDefault()
    if (!field) return
    Object.assign(toast.style, { pointerEvents: 'none', opacity: 0.3 })
    field.focus()
    // The toast's timer is paused while the pointer is over it. Resume it.
    toast.closest(TOASTS)!.dispatchEvent(new FocusEvent('focusout'))
  }
  useEventListener(document, 'mousedown', letThrough, { capture: true })
}
