import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

const DIALOGS = '[role="dialog"], [role="alertdialog"]'
/** Fields in which Enter begins a new line. In the other fields of a dialog it confirms the dialog. */
const TEXTS = 'textarea, [contenteditable="true"]'

function isWritten({ key, target }: KeyboardEvent): boolean {
  if (!isEditableElement(target)) return false
  const field = target as Element
  return key === ' ' || !field.closest(DIALOGS) || field.matches(TEXTS)
}

/**
 * Ignores Enter and Space while they are held down. The browser repeats the key for the element that has the focus by then:
 * opening a menu would also choose its first entry.
 */
export function ignoreHeldKey(event: KeyboardEvent): void {
  const { key, repeat, target } = event
  if (!repeat || (key !== 'Enter' && key !== ' ') || isWritten(event)) return
  event.stopPropagation()
  // Let a held Space scroll, except on buttons, which it would press.
  if (key === 'Enter' || (target as Element).matches('button')) event.preventDefault()
}
