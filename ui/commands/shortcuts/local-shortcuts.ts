import type { ShortcutBindings, ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import type { ShortcutScopeName } from '@/settings/shortcuts/shortcut-scopes.ts'
import { findShortcutActionsForEvent } from './key-events.ts'
import { resolveShortcutScopes } from './scope-resolution.ts'
import { useShortcutBindings } from './shortcut-labels.ts'

/** Returns the command that a key means where it was pressed, if it is one of `ids`. */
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

/**
 * Whether an element has handled the key already. Checkboxes call `preventDefault` for Enter only to keep the browser from
 * reacting, so that doesn't count.
 */
const isTaken = ({ defaultPrevented, key, target }: KeyboardEvent): boolean =>
  defaultPrevented && !(key === 'Enter' && (target as Element).matches('[role="checkbox"]'))

/**
 * Returns a key listener for a component with shortcuts of its own. If a command returns false, there was nothing to do, and
 * others may use the key.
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
