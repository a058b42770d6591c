import type { DebugValue } from '@shared/automations/records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

const MAX_TEXT = 4000
const MAX_ITEMS = 50
const MAX_DEPTH = 6

/** Returns a function that prepares values for a run's record. They are shortened, and secrets are replaced by their names. */
export function createDebugValues(secrets: Readonly<Record<string, string>>) {
  const hidden = Object.entries(secrets).filter(([, text]) => text.length >= 4)
  return function show(value: unknown): DebugValue {
    let truncated = false
    function cut(part: unknown, depth: number): unknown {
      if (typeof part === 'string') {
        const text = hidden.reduce((shown, [name, secret]) => shown.replaceAll(secret, `•${name}•`), part)
        if (text.length <= MAX_TEXT) return text
        truncated = true
        return text.slice(0, MAX_TEXT)
      }
      if (typeof part !== 'object' || part === null) return part ?? null
      if (depth === MAX_DEPTH) {
        truncated = true
        return Array.isArray(part) ? [] : {}
      }
      const entries = Array.isArray(part) ? part : isPlainRecord(part) ? Object.entries(part) : []
      if (entries.length > MAX_ITEMS) truncated = true
      const shown = entries.slice(0, MAX_ITEMS)
      if (Array.isArray(part)) return shown.map(item => cut(item, depth + 1))
      return Object.fromEntries(
        (shown as [string, unknown][]).map(([key, item]) => [key, cut(item, depth + 1)]),
      )
    }
    return { value: cut(value, 0), truncated }
  }
}
