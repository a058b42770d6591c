// These functions turn any value into a valid one, or into `undefined` if that isn't possible.

export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
export function finiteNumberOrUndefined(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}
export function clampRoundedInt(value: unknown, [min, max]: readonly [number, number]): number | undefined {
  const number = finiteNumberOrUndefined(value)
  return number === undefined ? undefined : Math.min(max, Math.max(min, Math.round(number)))
}
export function booleanOrAbsent(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined
}
/** The text without blanks at both ends; empty if the value isn't a text. */
export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
export function trimmedOrAbsent(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined
}
export function trimmedOrNull(value: unknown): string | null {
  return trimmedOrAbsent(value) ?? null
}
export function dropAbsentFields<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
}
/** Entries with a non-empty key whose value the rule accepts. Keys may come from outside. */
export function mapRecord<T>(
  raw: unknown,
  rule: (value: unknown, key: string) => T | undefined,
): Record<string, T> {
  const entries = Object.entries(isPlainRecord(raw) ? raw : {}).flatMap(([key, value]) => {
    const kept = key ? rule(value, key) : undefined
    return kept === undefined ? [] : [[key, kept] as const]
  })
  return Object.fromEntries(entries)
}
export function textMap(raw: unknown): Record<string, string> {
  return mapRecord(raw, value => (typeof value === 'string' ? value : undefined))
}
