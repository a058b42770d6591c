import type { ShortcutBindings, ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import type { ShortcutScopeName } from '@/settings/shortcuts/shortcut-scopes.ts'
import { findShortcutActionsForEvent } from './key-events.ts'
import { resolveShortcutScopes } from './scope-resolution.ts'
import { useShortcutBindings } from './shortcut-labels.ts'

/** The command that a key means at its target, if it is one of `ids`. */
export function matchShortcutEvent<Id extends ShortcutCommandId>(
  event: KeyboardEvent,
  ids: readonly Id[],
  bindings: ShortcutBindings,
  options: { extraScopes?: readonly string[]; treatAsNonEditable?: boolean } = {},
): Id | null {
  const scopes = resolveShortcutScopes(event.target, options)
  const [best] = findShortcutActionsForEvent(event, bindings, scopes)
  return ids.find(id => id === best) ?? null
}

/** Checkboxes cancel Enter only to keep the browser from reacting, so it still counts as unused. */
const isTaken = ({ defaultPrevented, key, target }: KeyboardEvent): boolean =>
  defaultPrevented && !(key === 'Enter' && (target as Element).matches('[role="checkbox"]'))

/**
 * Returns a key listener for a component with shortcuts of its own. Commands return false if there is nothing to do, and the key
 * is then left to others.
 */
export function useLocalShortcuts(
  scope: ShortcutScopeName,
  commands: Readonly<Partial<Record<ShortcutCommandId, () => boolean>>>,
  options: { treatAsNonEditable?: boolean } = {},
): (event: KeyboardEvent) => void {
  const bindings = useShortcutBindings()
  const ids = Object.keys(commands) as ShortcutCommandId[]
  return event => {
    if (isTaken(event) || event.isComposing || event.repeat) return
    const id = matchShortcutEvent(event, ids, bindings.value, { ...options, extraScopes: [scope] })
    if (!id || !commands[id]!()) return
    event.preventDefault()
    event.stopPropagation()
  }
}
