import type { PaneStatus } from '@shared/contract/terminals.ts'
import type { UndatedInboxItem } from './inbox-item.ts'
import { INBOX_KINDS } from './item-kinds.ts'

export interface FailedScript {
  leafId: string
  label: string | null
  projectId: string | null
  /** Of everything that runs or ran there. */
  statuses: readonly PaneStatus[]
}

/** Null while nobody knows yet when it failed. */
export function buildScriptFailedItem({
  label,
  leafId,
  projectId,
  statuses,
}: FailedScript): UndatedInboxItem | null {
  const failed = statuses.filter(({ displayStatus }) => displayStatus === 'failed')
  // One of which the time is still to come must not take away what is known of the others.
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
/** The keys under which the failures ran that an item tells of. */
export const statusKeysOfOccurrence = (occurrence: string): string[] =>
  failuresOfOccurrence(occurrence).map(([key]) => key)
/** Where the failure ran that made it news. */
export const newestKeyOfOccurrence = (occurrence: string): string | undefined =>
  failuresOfOccurrence(occurrence)
    .toSorted((a, b) => a[1].localeCompare(b[1]))
    .at(-1)?.[0]
