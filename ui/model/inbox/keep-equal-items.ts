/*
 * Compares a freshly built list with the former one, matching items by key and then field by
 * field, and reuses the old objects where these fields agree.
 */
import type { UndatedInboxItem } from './inbox-item.ts'

const saysTheSame = (a: UndatedInboxItem | undefined, b: UndatedInboxItem) =>
  a === b ||
  (a?.key === b.key &&
    a.occurrence === b.occurrence &&
    a.kind === b.kind &&
    a.bucket === b.bucket &&
    a.projectId === b.projectId &&
    a.title === b.title &&
    a.subtitle === b.subtitle &&
    a.atMs === b.atMs &&
    a.notificationMode === b.notificationMode)

/** Keeps the former list, or at least its equal items, so that their watchers don't run again. */
export function keepEqualItems<T extends UndatedInboxItem>(
  before: readonly T[] | undefined,
  now: readonly T[],
): readonly T[] {
  if (!before) return now
  const known = new Map(before.map(item => [item.key, item]))
  const kept = now.map(item => {
    const old = known.get(item.key)
    return saysTheSame(old, item) ? old! : item
  })
  // The positions must agree as well: if A, B becomes B, A, both objects are reused but the array
  // is new.
  return kept.length === before.length && kept.every((item, index) => item === before[index]) ? before : kept
}
