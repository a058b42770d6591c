import type { DockAction } from '@/model/ai/requests/attention-items.ts'
import { getNumberOfKey } from '@/settings/shortcuts/event-key.ts'
import { hasJustTakenFocus } from '../Context/focus-ai-pane-scope.ts'

/** An answer with a number. Pressing the number on the request chooses the answer, and so does sending the number as a prompt. */
export interface NumberedAnswer {
  label: string
  kind?: DockAction['kind']
  choose: () => void
}

export const hasModifier = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean =>
  altKey || ctrlKey || metaKey || shiftKey

/**
 * Finds the answer for a key that was pressed while the request itself has the focus. Fields and buttons inside it handle their
 * own keys.
 */
export function dockOptionForKey<T>(event: KeyboardEvent, options: readonly T[]): T | undefined {
  // A held key would answer the next request as well.
  if (event.target !== event.currentTarget || event.repeat) return undefined
  // So would a trembling hand that presses the key twice, before anybody can read that request.
  if (hasJustTakenFocus(event.target as Element)) return undefined
  if (event.key === 'Enter') return hasModifier(event) ? undefined : options[0]
  return options[(getNumberOfKey(event) ?? 0) - 1]
}

/**
 * Moves between the answers with the arrow keys. If the request itself has the focus, starts from the first answer, which Enter
 * would choose.
 */
export function walkDockOptions(event: KeyboardEvent): boolean {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const dock = event.currentTarget as Element
  const answers = [...dock.querySelectorAll<HTMLElement>('[data-dock-answer]:not(:disabled)')]
  const at = event.target === dock ? 0 : answers.indexOf(event.target as HTMLElement)
  const next = step && at >= 0 && !hasModifier(event) ? answers[at + step] : undefined
  next?.focus()
  return next !== undefined
}

/** Whether Enter was pressed in a text or number field of a question. There it leads to the next question. */
export const isEnterInAnswer = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' &&
  !event.repeat &&
  !hasModifier(event) &&
  (event.target as Element).matches('textarea, [type="number"]')
