import type { TerminalCommandHistoryEntry } from '@shared/contract/terminal-prompt.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export interface CommandHistoryPlace {
  runtimeKey: string
  projectId: string | null
}
type Entries = readonly TerminalCommandHistoryEntry[]

const LIMIT = 200

/**
 * Loaded command histories, by terminal and project. The arrow keys read them at each press, so they are kept until a command is
 * added.
 */
const held = new Map<string, Promise<Entries>>()

/** Call when a command was added. All lists are dropped, because each includes commands from other terminals. */
export function forgetCommandHistory(): void {
  held.clear()
}

/**
 * Loads the commands that were run in the terminal, then those of its project, then all others. Each part begins with the newest.
 */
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
  // A failed request is forgotten, so that the next call tries again.
  loading.catch(() => held.get(key) === loading && held.delete(key))
  return loading
}
