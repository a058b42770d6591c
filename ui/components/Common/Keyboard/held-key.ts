import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

const DIALOGS = '[role="dialog"], [role="alertdialog"]'
/** Enter begins a new line in these. In the other fields of a dialog it confirms. */
const TEXTS = 'textarea, [contenteditable="true"]'

function isWritten({ key, target }: KeyboardEvent): boolean {
  if (!isEditableElement(target)) return false
  const field = target as Element
  return key === ' ' || !field.closest(DIALOGS) || field.matches(TEXTS)
}

/**
 * Keeps a held Enter or blank from pressing anything. The browser repeats the key where the focus is by then, so the press that
 * opens a menu would choose its first entry, and answer the question behind that.
 */
export function ignoreHeldKey(event: KeyboardEvent): void {
  const { key, repeat, target } = event
  if (!repeat || (key !== 'Enter' && key !== ' ') || isWritten(event)) return
  event.stopPropagation()
  // A held blank scrolls what isn't a button.
  if (key === 'Enter' || (target as Element).matches('button')) event.preventDefault()
}
