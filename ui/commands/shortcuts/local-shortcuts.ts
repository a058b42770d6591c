import type { ShortcutBindings, ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import type { ShortcutScopeName } from '@/settings/shortcuts/shortcut-scopes.ts'
import { findShortcutActionsForEvent } from './key-events.ts'
import { resolveShortcutScopes } from './scope-resolution.ts'
import { useShortcutBindings } from './shortcut-labels.ts'

/** The command that a key means where it was pressed, if it is one of these. */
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

/** A tick box has no use for Enter, and only keeps it from the browser. */
const isTaken = ({ defaultPrevented, key, target }: KeyboardEvent): boolean =>
  defaultPrevented && !(key === 'Enter' && (target as Element).matches('[role="checkbox"]'))

/**
 * For a component that hears its own keys: does what the key means to it, and leaves every other key alone. Each command
 * answers whether there was anything to do.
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
