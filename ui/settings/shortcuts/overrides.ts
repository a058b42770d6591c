import { isPlainRecord } from '@shared/value-coercers.ts'
import { normalizeShortcutBinding } from './binding-text.ts'
import commands from './shortcut-commands.json'

export type ShortcutBindingOverrides = Record<string, string | null>

/** The person's own bindings of known commands; null is a command without a key. */
export function normalizeShortcutOverrides(raw: unknown): ShortcutBindingOverrides {
  const source = isPlainRecord(raw) ? raw : {}
  const entries = commands.flatMap(({ id }) => {
    if (!Object.hasOwn(source, id) || source[id] === undefined) return []
    const value = source[id]
    return [[id, typeof value === 'string' ? normalizeShortcutBinding(value) : null] as const]
  })
  return Object.fromEntries(entries)
}
