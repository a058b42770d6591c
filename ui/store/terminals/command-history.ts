import type { TerminalCommandHistoryEntry } from '@shared/contract/terminal-prompt.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export interface CommandHistoryPlace {
  runtimeKey: string
  projectId: string | null
}
type Entries = readonly TerminalCommandHistoryEntry[]

const LIMIT = 200

/** What was read of the backend's history, until it changes: one goes through it key by key. */
const held = new Map<string, Promise<Entries>>()

/** Any change can change every list: each holds what was run elsewhere. */
export function forgetCommandHistory(): void {
  held.clear()
}

/** The commands of a terminal, then those of its project and of all others, each the newest first. */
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
  // The next one to ask tries again.
  loading.catch(() => held.get(key) === loading && held.delete(key))
  return loading
}
