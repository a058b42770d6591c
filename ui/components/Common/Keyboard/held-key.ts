import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

const DIALOGS = '[role="dialog"], [role="alertdialog"]'
/** In these fields Enter begins a new line. In the other fields of a dialog it confirms. */
const TEXTS = 'textarea, [contenteditable="true"]'

function isWritten({ key, target }: KeyboardEvent): boolean {
  if (!isEditableElement(target)) return false
  const field = target as Element
  return key === ' ' || !field.closest(DIALOGS) || field.matches(TEXTS)
}

/**
 * Ignores a held Enter or Space. The browser repeats the key for whatever has the focus by then, so opening a menu would also
 * choose its first entry.
 */
export function ignoreHeldKey(event: KeyboardEvent): void {
  const { key, repeat, target } = event
  if (!repeat || (key !== 'Enter' && key !== ' ') || isWritten(event)) return
  event.stopPropagation()
  // Elsewhere, a held Space scrolls.
  if (key === 'Enter' || (target as Element).matches('button')) event.preventDefault()
}
