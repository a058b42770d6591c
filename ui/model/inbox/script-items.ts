import type { PaneStatus } from '@shared/contract/terminals.ts'
import type { UndatedInboxItem } from './inbox-item.ts'
import { INBOX_KINDS } from './item-kinds.ts'

export interface FailedScript {
  leafId: string
  label: string | null
  projectId: string | null
  /** Statuses of all terminals of the script, dashboard or location. */
  statuses: readonly PaneStatus[]
}

/** Creates the item for a failed script; null if the time of the failure isn't known yet. */
export function buildScriptFailedItem({
  label,
  leafId,
  projectId,
  statuses,
}: FailedScript): UndatedInboxItem | null {
  const failed = statuses.filter(({ displayStatus }) => displayStatus === 'failed')
  // The time of a new failure arrives a moment later. Until then, only failures with a time count.
  const dated = failed.filter(({ updatedAt }) => updatedAt)
  if (failed.length && !dated.length) return null
  const failures = dated
    .toSorted((a, b) => a.key.localeCompare(b.key) || a.updatedAt.localeCompare(b.updatedAt))
    .map(({ key, updatedAt }) => [key, updatedAt] as const)
  const times = failures.map(([, updatedAt]) => Date.parse(updatedAt)).filter(Number.isFinite)
  return {
    key: `script:${leafId}`,
    occurrence: failures.length ? JSON.stringify(failures) : leafId,
    kind: 'scriptFailed',
    bucket: 'update',
    projectId,
    title: label ?? leafId,
    subtitle: INBOX_KINDS.scriptFailed.caption,
    source: { kind: 'script', leafId },
    ...(times.length && { atMs: Math.max(...times) }),
  }
}

function failuresOfOccurrence(occurrence: string): [key: string, at: string][] {
  try {
    const failures = JSON.parse(occurrence) as unknown
    if (!Array.isArray(failures)) return []
    return failures.map((failure: unknown[]) => [String(failure[0]), String(failure[1])])
  } catch {
    return []
  }
}
/** Runtime keys of the failures that an item contains. */
export const statusKeysOfOccurrence = (occurrence: string): string[] =>
  failuresOfOccurrence(occurrence).map(([key]) => key)
export const newestKeyOfOccurrence = (occurrence: string): string | undefined =>
  failuresOfOccurrence(occurrence)
    .toSorted((a, b) => a[1].localeCompare(b[1]))
    .at(-1)?.[0]
