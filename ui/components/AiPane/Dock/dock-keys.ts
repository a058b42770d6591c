import { getEventShortcutKey } from '@/commands/shortcuts/key-events.ts'
import type { DockAction } from '@/model/ai/requests/attention-items.ts'

/** An answer that can be given by its number: as a key on the request, or sent from the prompt. */
export interface NumberedAnswer {
  label: string
  kind?: DockAction['kind']
  choose: () => void
}

/** So long it takes to read why an answer didn't count. */
export const READ_MS = 1500

export const hasModifier = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean =>
  altKey || ctrlKey || metaKey || shiftKey

/** The answer that a key gives on the request itself: fields and buttons inside have their own use for keys. */
export function dockOptionForKey<T>(event: KeyboardEvent, options: readonly T[]): T | undefined {
  // A held key would answer the next request as well.
  if (event.target !== event.currentTarget || event.repeat || hasModifier(event)) return undefined
  return event.key === 'Enter' ? options[0] : options[Number(getEventShortcutKey(event)) - 1]
}

/** Moves the focus from answer to answer by the arrows. On the request itself Enter gives the first answer, so they start there. */
export function walkDockOptions(event: KeyboardEvent): boolean {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const dock = event.currentTarget as Element
  const answers = [...dock.querySelectorAll<HTMLElement>('[data-dock-answer]:not(:disabled)')]
  const at = event.target === dock ? 0 : answers.indexOf(event.target as HTMLElement)
  const next = step && at >= 0 && !hasModifier(event) ? answers[at + step] : undefined
  next?.focus()
  return next !== undefined
}

/** Whether the key is Enter in a written answer, which leads to the next question. */
export const isEnterInAnswer = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' &&
  !event.repeat &&
  !hasModifier(event) &&
  (event.target as Element).matches('textarea, [type="number"]')
