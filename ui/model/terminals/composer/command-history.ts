import type {
  TerminalCommandHistoryEntry,
  TerminalCommandHistoryQuery,
} from '@shared/contract/terminal-prompt.ts'

type Entry = TerminalCommandHistoryEntry

const newestFirst = (a: Entry, b: Entry) => b.lastUsedAtMs - a.lastUsedAtMs

/** Returns a single entry for each command, taken from the nearest scope. */
export function mergeHistoryEntries(entries: readonly Entry[]): Entry[] {
  const merged = new Map<string, Entry>()
  for (const entry of entries) {
    const known = merged.get(entry.command)
    const near = known && known.scopeTier <= entry.scopeTier ? known : entry
    merged.set(entry.command, {
      ...near,
      // Wider scopes also count the uses in nearer ones, so the counts aren't added.
      useCount: Math.max(known?.useCount ?? 0, entry.useCount),
      lastUsedAtMs: Math.max(known?.lastUsedAtMs ?? 0, entry.lastUsedAtMs),
    })
  }
  return [...merged.values()].toSorted(newestFirst)
}

/** Commands that begin with `prefix`, for going through the history with the arrow keys. */
export function filterHistoryForPrefix(entries: readonly Pick<Entry, 'command'>[], prefix: string): string[] {
  const commands = entries.map(({ command }) => command)
  const fits = (command: string) => command.trim() && command !== prefix && command.startsWith(prefix)
  return [...new Set(commands.filter(fits))]
}

export type HistorySearchScope = 'project' | 'all' | 'failed'
const SEARCHED = 500

export function historyQueryArgs(
  scope: HistorySearchScope,
  { runtimeKey, projectId }: { runtimeKey: string; projectId: string | null },
  text: string,
): TerminalCommandHistoryQuery {
  const isHere = scope === 'project'
  return {
    runtimeKey: isHere ? runtimeKey : null,
    projectId: isHere ? projectId : null,
    includeGlobal: !isHere,
    limitPerTier: SEARCHED,
    failedOnly: scope === 'failed',
    text,
  }
}

export interface HistoryRow {
  entry: Entry
  match: { start: number; end: number } | null
}
const SHOWN = 50

/** The latest commands that contain the query, with the position of the match. */
export function filterHistoryRows(entries: readonly Entry[], query: string): HistoryRow[] {
  const wanted = query.trim().toLowerCase()
  const rows: HistoryRow[] = []
  for (const entry of entries) {
    const start = entry.command.toLowerCase().indexOf(wanted)
    if (start < 0) continue
    rows.push({ entry, match: wanted ? { start, end: start + wanted.length } : null })
    if (rows.length === SHOWN) break
  }
  return rows
}
