import { hasJustCome } from './comes-by-itself.ts'

/**
 * Options for a dialog that opens by itself, such as for a pairing request. The dialog takes the focus, but none of its buttons
 * does. The person may be typing, and the next key would answer the request.
 */
export const unaskedDialog = {
  class: 'comes-by-itself',
  onOpenAutoFocus(event: Event): void {
    event.preventDefault()
    ;(event.target as HTMLElement).focus()
  },
  /** Such a dialog ignores clicks at first. Meanwhile, a click outside must not close it, as that would reject the request. */
  onPointerDownOutside(event: Event): void {
    const dialogs = [...document.querySelectorAll('[role="dialog"].comes-by-itself')]
    if (dialogs.some(hasJustCome)) event.preventDefault()
  },
}
