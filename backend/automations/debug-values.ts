import type { DebugValue } from '@shared/automations/records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

const MAX_TEXT = 4000
const MAX_ITEMS = 50
const MAX_DEPTH = 6
/** Shorter values aren't hidden, because they are part of many words. */
const MIN_SECRET = 4

/** Returns the forms in which a value may stand in a text: as it is, in JSON, and in the query or path of an address. */
function formsOf(value: string): string[] {
  // Half a character, as at the end of a text that was cut off, can't stand in an address.
  const address = value.replace(/\p{Surrogate}/gu, '')
  const path = encodeURI(address).replace(/[?#]/g, encodeURIComponent)
  return [value, value.trim(), JSON.stringify(value).slice(1, -1), encodeURIComponent(address), path]
}
function listSecrets(value: unknown, name: string): { name: string; text: string }[] {
  if (typeof value === 'object' && value !== null)
    return Object.entries(value).flatMap(([key, part]) => listSecrets(part, `${name}.${key}`))
  const isText = typeof value === 'string' || typeof value === 'number'
  return isText ? formsOf(String(value)).map(text => ({ name, text })) : []
}
/** Returns a function that replaces the values of variables by their names, because they may be secret. */
export function createSecretHider(variables: Readonly<Record<string, unknown>>): (text: string) => string {
  const secrets = Object.entries(variables)
    .flatMap(([name, value]) => listSecrets(value, name))
    .filter(({ text }) => text.length >= MIN_SECRET)
    // Longer values are replaced first, because a shorter one may be a part of them.
    .toSorted((one, other) => other.text.length - one.text.length)
  return text =>
    secrets.reduce((shown, { name, text: secret }) => shown.replaceAll(secret, `•${name}•`), text)
}

/** Returns a function that prepares values for a run's record. They are shortened, and `hide` is applied to their texts. */
export function createDebugValues(hide = (text: string) => text) {
  return function show(value: unknown): DebugValue {
    let truncated = false
    function cut(part: unknown, depth: number): unknown {
      if (typeof part === 'string') {
        const text = hide(part)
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
