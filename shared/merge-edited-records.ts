import { isPlainRecord } from './value-coercers.ts'

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)
type Entry = { id: string }
const isListOfEntries = (value: unknown): value is Entry[] =>
  Array.isArray(value) && value.every(one => isPlainRecord(one) && typeof one.id === 'string')

/**
 * Applies the changes between `base` and `mine` to the current state `now`, so that changes made elsewhere in other entries are
 * kept.
 */
export function mergeChanges(base: unknown, mine: unknown, now: unknown): unknown {
  if (isSame(base, mine)) return now
  if (isListOfEntries(base) && isListOfEntries(mine) && isListOfEntries(now))
    return mergeLists(base, mine, now, mergeChanges as <T>(base: T, mine: T, now: T) => T)
  if (!isPlainRecord(base) || !isPlainRecord(mine) || !isPlainRecord(now)) return mine
  const keys = new Set([...Object.keys(now), ...Object.keys(mine)])
  const merged = [...keys].map(key => [key, mergeChanges(base[key], mine[key], now[key])] as const)
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined))
}
/** Like `mergeChanges`, but each field is either kept or replaced as a whole. */
export function mergeFields<T extends object>(base: T, mine: T, now: T): T {
  const changed = Object.entries(mine).filter(([key, value]) => !isSame(base[key as keyof T], value))
  return { ...now, ...Object.fromEntries(changed) }
}
export function mergeLists<T extends Entry>(
  base: readonly T[],
  mine: readonly T[],
  now: readonly T[],
  merge: (base: T, mine: T, now: T) => T,
): T[] {
  const find = (list: readonly T[], id: string) => list.find(one => one.id === id)
  const kept = mine.flatMap(own => {
    const before = find(base, own.id)
    const there = find(now, own.id)
    if (!before) return own
    if (there) return merge(before, own, there)
    // The entry was deleted meanwhile. It is kept only if it was changed here.
    return isSame(before, own) ? [] : own
  })
  return [...kept, ...now.filter(({ id }) => !find(base, id) && !find(mine, id))]
}
