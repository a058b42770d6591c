import { useEventListener } from '@vueuse/core'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { watchKeys } from '@/commands/shortcuts/window-keys.ts'
import { getNumberOfKey } from '@/settings/shortcuts/event-key.ts'

const DIALOGS = '[role="dialog"], [role="alertdialog"]'
/** Fields in which Enter begins a new line. In the other fields of a dialog it confirms the dialog. */
const TEXTS = 'textarea, [contenteditable="true"]'
/** Within this time, in milliseconds, nobody has read a new question. A hand that trembles presses a key twice in it. */
const UNREAD_MS = 300

function isWritten({ key, target }: KeyboardEvent): boolean {
  if (!isEditableElement(target)) return false
  const field = target as Element
  return key !== 'Enter' || !field.closest(DIALOGS) || field.matches(TEXTS)
}

/** The last key, with the element for which it was meant. */
let last: Pick<KeyboardEvent, 'key' | 'target' | 'timeStamp'> | undefined

/** Whether a key is pressed once more, but another element has got the focus since. */
function isBounce({ key, target, timeStamp }: KeyboardEvent): boolean {
  return last?.key === key && last.target !== target && timeStamp - last.timeStamp < UNREAD_MS
}

/**
 * Ignores Enter and Space while they are held down, and when they are pressed twice, like a number, and the first press has moved
 * the focus. Otherwise, opening a menu would also choose its first entry, and allowing something to an agent would also allow the
 * next thing, which nobody has seen.
 */
function ignoreHeldKey(event: KeyboardEvent): void {
  const { key, repeat, target, timeStamp } = event
  const isMeantBefore = repeat || isBounce(event)
  last = { key, target: isMeantBefore && last ? last.target : target, timeStamp }
  const confirms = key === 'Enter' || key === ' ' || (!repeat && getNumberOfKey(event) !== null)
  if (!isMeantBefore || !confirms || isWritten(event)) return
  event.stopPropagation()
  // Let a held Space scroll, except on buttons, which it would press.
  if (key !== ' ' || (target as Element).matches('button')) event.preventDefault()
}

export function useHeldKeys(): void {
  watchKeys(ignoreHeldKey)
  // Voice commands write a text and press Enter at once. Such a key is meant, even if another Enter has just opened the field.
  useEventListener(window, 'input', () => (last = undefined), { capture: true })
}
