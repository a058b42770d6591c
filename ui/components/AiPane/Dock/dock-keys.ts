import { getEventShortcutKey } from '@/commands/shortcuts/key-events.ts'
import type { DockAction } from '@/model/ai/requests/attention-items.ts'

/** An answer with a number, which can be pressed on the request or sent from the prompt. */
export interface NumberedAnswer {
  label: string
  kind?: DockAction['kind']
  choose: () => void
}

export const hasModifier = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean =>
  altKey || ctrlKey || metaKey || shiftKey

/** The answer for a key pressed on the request itself. Fields and buttons inside it handle their own keys. */
export function dockOptionForKey<T>(event: KeyboardEvent, options: readonly T[]): T | undefined {
  // A held key would answer the next request as well.
  if (event.target !== event.currentTarget || event.repeat || hasModifier(event)) return undefined
  return event.key === 'Enter' ? options[0] : options[Number(getEventShortcutKey(event)) - 1]
}

/** The arrow keys move between the answers. On the request itself Enter gives the first answer, so they start from that. */
export function walkDockOptions(event: KeyboardEvent): boolean {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const dock = event.currentTarget as Element
  const answers = [...dock.querySelectorAll<HTMLElement>('[data-dock-answer]:not(:disabled)')]
  const at = event.target === dock ? 0 : answers.indexOf(event.target as HTMLElement)
  const next = step && at >= 0 && !hasModifier(event) ? answers[at + step] : undefined
  next?.focus()
  return next !== undefined
}

/** Whether Enter was pressed in a text or number field, where it goes to the next question. */
export const isEnterInAnswer = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' &&
  !event.repeat &&
  !hasModifier(event) &&
  (event.target as Element).matches('textarea, [type="number"]')
