import type { TerminalCommandHistoryEntry } from '@shared/contract/terminal-prompt.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export interface CommandHistoryPlace {
  runtimeKey: string
  projectId: string | null
}
type Entries = readonly TerminalCommandHistoryEntry[]

const LIMIT = 200

/** Loaded history by place, until it changes, as the arrow keys read it at each press. */
const held = new Map<string, Promise<Entries>>()

/** Each change clears all lists, as they include commands from other terminals. */
export function forgetCommandHistory(): void {
  held.clear()
}

/** The terminal's commands, then those of its project, then all others; each list with the newest first. */
export function loadCommandHistory({ runtimeKey, projectId }: CommandHistoryPlace): Promise<Entries> {
  if (!hasBackend()) return Promise.resolve([])
  const key = JSON.stringify([runtimeKey, projectId])
  const known = held.get(key)
  if (known) return known
  const args = { runtimeKey, projectId, includeGlobal: true, limitPerTier: LIMIT }
  const loading = invokeBackend('query_terminal_command_history', { args }).then(
    ({ runtimeEntries, projectEntries, globalEntries }) => [
      ...runtimeEntries,
      ...projectEntries,
      ...globalEntries,
    ],
  )
  held.set(key, loading)
  // Failed requests aren't kept, so that the next call tries again.
  loading.catch(() => held.get(key) === loading && held.delete(key))
  return loading
}
