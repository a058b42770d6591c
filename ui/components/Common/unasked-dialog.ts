/**
 * The `content` options for a dialog that opens by itself, such as for a pairing request. The dialog takes the focus, but not
 * its buttons: the person may be typing, and the next key would answer it.
 */
export const unaskedDialog = {
  class: 'comes-by-itself',
  onOpenAutoFocus(event: Event): void {
    event.preventDefault()
    ;(event.target as HTMLElement).focus()
  },
  /** While the dialog ignores presses at first, a press outside must not close it, as that would reject the request. */
  onPointerDownOutside(event: Event): void {
    const dialogs = [...document.querySelectorAll('[role="dialog"].comes-by-itself')]
    if (dialogs.some(dialog => getComputedStyle(dialog).pointerEvents === 'none')) event.preventDefault()
  },
}
