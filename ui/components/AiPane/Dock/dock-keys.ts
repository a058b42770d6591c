import { getEventShortcutKey } from '@/commands/shortcuts/key-events.ts'
import type { DockAction } from '@/model/ai/requests/attention-items.ts'

/** An answer that is also given by its number, on the request itself or sent from the prompt. */
export interface NumberedAnswer {
  label: string
  kind?: DockAction['kind']
  choose: () => void
}

/** So long it takes to read why an answer didn't count. */
export const READ_MS = 1500

export const hasModifier = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean =>
  altKey || ctrlKey || metaKey || shiftKey

/** Counts only on the dock itself: a field or button inside it has its own use for keys. */
export function dockOptionForKey<T>(event: KeyboardEvent, options: readonly T[]): T | undefined {
  // A key that is held would answer what comes next as well.
  if (event.target !== event.currentTarget || event.repeat || hasModifier(event)) return undefined
  return event.key === 'Enter' ? options[0] : options[Number(getEventShortcutKey(event)) - 1]
}

/** Arrows lead from answer to answer. On the dock itself Enter gives the first one, from which they go on. */
export function walkDockOptions(event: KeyboardEvent): boolean {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const dock = event.currentTarget as Element
  const answers = [...dock.querySelectorAll<HTMLElement>('[data-dock-answer]:not(:disabled)')]
  const at = event.target === dock ? 0 : answers.indexOf(event.target as HTMLElement)
  const next = step && at >= 0 && !hasModifier(event) ? answers[at + step] : undefined
  next?.focus()
  return next !== undefined
}

/** In an answer that is written, a number or a text, it goes on, as it sends the prompt. */
export const isEnterInAnswer = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' &&
  !event.repeat &&
  !hasModifier(event) &&
  (event.target as Element).matches('textarea, [type="number"]')
