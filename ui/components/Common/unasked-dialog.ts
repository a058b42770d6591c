/**
 * The `content` of a dialog that opens by itself, such as for a device that wants to be paired. The dialog has the focus, and none of
 * its buttons has: somebody may be in the middle of a sentence, and the next key would be an answer.
 */
export const unaskedDialog = {
  class: 'comes-by-itself',
  onOpenAutoFocus(event: Event): void {
    event.preventDefault()
    ;(event.target as HTMLElement).focus()
  },
  /** A dialog that hears no press yet takes none for a press beside it, which would refuse. */
  onPointerDownOutside(event: Event): void {
    const dialogs = [...document.querySelectorAll('[role="dialog"].comes-by-itself')]
    if (dialogs.some(dialog => getComputedStyle(dialog).pointerEvents === 'none')) event.preventDefault()
  },
}
