import { getEventShortcutKey } from '@/commands/shortcuts/key-events.ts'

export type DockKey = 'Enter' | 'Escape' | number

/** Counts only on the dock itself: a field or button inside it has its own use for keys. */
export function dockShortcutKey(event: KeyboardEvent): DockKey | null {
  if (event.target !== event.currentTarget) return null
  // A key that is held would answer what comes next as well.
  if (event.repeat || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return null
  if (event.key === 'Enter' || event.key === 'Escape') return event.key
  const digit = Number(getEventShortcutKey(event))
  return digit >= 1 && digit <= 9 ? digit : null
}
export function dockOptionForKey<T>(event: KeyboardEvent, options: readonly T[]): T | undefined {
  const key = dockShortcutKey(event)
  if (key === null || key === 'Escape') return undefined
  return options[key === 'Enter' ? 0 : key - 1]
}

/** A number has one line, so that Enter can only mean that it is done. */
export const isEnterInNumber = ({ key, repeat, target }: KeyboardEvent): boolean =>
  key === 'Enter' && !repeat && target instanceof HTMLInputElement && target.type === 'number'
