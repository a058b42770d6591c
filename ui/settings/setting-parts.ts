import { isPlainRecord } from '@shared/value-coercers.ts'
import { settingValuesEqual } from './schema-engine.ts'

/** Returns the fields of a record, or the entries of a list by their ids. Null for a value that can only be replaced as a whole. */
function partsOf(value: unknown): Map<string, unknown> | null {
  if (isPlainRecord(value)) return new Map(Object.entries(value))
  const hasIds = (entry: unknown) => isPlainRecord(entry) && typeof entry.id === 'string'
  return Array.isArray(value) && value.every(hasIds)
    ? new Map((value as { id: string }[]).map(entry => [entry.id, entry]))
    : null
}
function partsOfBoth(a: unknown, b: unknown): [Map<string, unknown>, Map<string, unknown>] | null {
  const [first, second] = [partsOf(a), partsOf(b)]
  return first && second && Array.isArray(a) === Array.isArray(b) ? [first, second] : null
}
/** Returns the ids of a list's entries in their order, without those that another list lacks. Null if either is no such list. */
function orderOf(list: unknown, other: unknown): string | null {
  const both = Array.isArray(list) ? partsOfBoth(list, other) : null
  return both && [...both[0].keys()].filter(id => both[1].has(id)).join(', ')
}
const isRemoval = (part: unknown) => part === null || (isPlainRecord(part) && part.remove === true)

/**
 * Changes only the given parts of a setting, because an agent that wants to change one field rarely sends the others. Null removes
 * a field, and `remove: true` an entry of a list.
 */
export function changeSettingParts(current: unknown, given: unknown): unknown {
  const both = partsOfBoth(current, given)
  if (!both) return given
  const [before, changes] = both
  // Their order counts only if all entries are named. Otherwise, some could be named just because they change.
  const isWhole = [...before.keys()].every(name => changes.has(name))
  const parts = new Map(isWhole ? [] : before)
  for (const [name, part] of changes)
    if (isRemoval(part)) parts.delete(name)
    else parts.set(name, changeSettingParts(before.get(name), part))
  return Array.isArray(current) ? [...parts.values()] : Object.fromEntries(parts)
}

export interface SettingDifference {
  /** Names of the nested fields, from the outermost in. Empty for the whole setting. */
  path: string[]
  before: unknown
  after: unknown
}
export function listSettingDifferences(
  before: unknown,
  after: unknown,
  path: string[] = [],
): SettingDifference[] {
  if (settingValuesEqual(before, after)) return []
  const both = partsOfBoth(before, after)
  if (!both) return [{ path, before, after }]
  const names = new Set(both.flatMap(parts => [...parts.keys()]))
  const parts = [...names].flatMap(name =>
    listSettingDifferences(both[0].get(name), both[1].get(name), [...path, name]),
  )
  const order = { path, before: orderOf(before, after), after: orderOf(after, before) }
  return order.before === order.after ? parts : [...parts, order]
}

/**
 * Finds a given part that had no effect, because it is unknown or invalid. The setting then still has its former or default value
 * there.
 */
export function findIgnoredPart(
  given: unknown,
  { after, before, usual }: { before: unknown; after: unknown; usual: unknown },
  path: string[] = [],
): SettingDifference | null {
  const both = partsOfBoth(given, after)
  if (!both) {
    const isIgnored = settingValuesEqual(after, before) || settingValuesEqual(after, usual)
    return isIgnored && !settingValuesEqual(given, after) ? { path, before: given, after } : null
  }
  const [earlier, defaults] = [partsOf(before), partsOf(usual)]
  for (const [name, part] of both[0]) {
    if (isRemoval(part)) continue
    const values = { before: earlier?.get(name), after: both[1].get(name), usual: defaults?.get(name) }
    const ignored = findIgnoredPart(part, values, [...path, name])
    if (ignored) return ignored
  }
  return null
}
