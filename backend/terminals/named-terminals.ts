import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Documents } from '../storage/documents.ts'

/**
 * Collects the terminals in a stored layout. They occur at several places: in its panes, and in the lists of what the panes
 * showed before.
 */
function collect(value: unknown, keys: Set<string>): void {
  if (typeof value !== 'object' || value === null) return
  const binding = value as PaneBinding
  if ('kind' in value && isTerminalBinding(binding)) keys.add(getBindingRuntimeKey(binding, ''))
  for (const part of Object.values(value)) collect(part, keys)
}

/** Returns the keys of all terminals that can be shown again, in a dashboard or a stored tab. The tab may be closed. */
export function listNamedTerminals(documents: Documents): Set<string> {
  const keys = new Set<string>()
  collect(documents.list('ui'), keys)
  collect(documents.list('dashboard'), keys)
  return keys
}
