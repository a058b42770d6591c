import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

/** Enter goes on in these, as any other text does. */
const TEXTS = 'textarea, [contenteditable="true"]'

/**
 * Ends a held key before a button or row hears it. The browser repeats the key where the focus has gone meanwhile, so the press
 * that opens a dialog or menu would answer it as well.
 */
export function ignoreHeldKey(event: KeyboardEvent): void {
  const { key, repeat, target } = event
  if (!repeat || (key !== 'Enter' && key !== ' ')) return
  const isText = key === ' ' ? isEditableElement(target) : (target as Element).matches(TEXTS)
  if (isText) return
  event.preventDefault()
  event.stopPropagation()
}
