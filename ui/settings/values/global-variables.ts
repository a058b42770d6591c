import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import { isPlainRecord, trimmedOrAbsent } from '@shared/value-coercers.ts'
import { isValidVariableName } from '@shared/automation-templates.ts'

/** A copy for storage; values that JSON can't represent become null. */
export function jsonSafeClone(value: unknown): unknown {
  try {
    return JSON.parse(JSON.stringify(value) ?? 'null')
  } catch {
    return null
  }
}
export function normalizeGlobalVariables(raw: unknown): GlobalVariable[] {
  const names = new Set<string>()
  return (Array.isArray(raw) ? raw : []).flatMap((entry: unknown, index) => {
    if (!isPlainRecord(entry)) return []
    const name = trimmedOrAbsent(entry.name)
    if (!name || names.has(name) || !isValidVariableName(name)) return []
    names.add(name)
    return {
      id: trimmedOrAbsent(entry.id) ?? `global-variable-${index + 1}-${name}`,
      name,
      description: typeof entry.description === 'string' ? entry.description : '',
      value: jsonSafeClone(entry.value),
    }
  })
}
/** Keeps incomplete entries, which normalizing would drop. */
export function cloneGlobalVariables(variables: readonly GlobalVariable[]): GlobalVariable[] {
  return variables.map(variable => ({ ...variable, value: jsonSafeClone(variable.value) }))
}
