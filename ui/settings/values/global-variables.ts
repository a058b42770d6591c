import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import { isPlainRecord, trimmedOrAbsent } from '@shared/value-coercers.ts'
import { isValidVariableName } from '@shared/automation-templates.ts'

/** Returns a copy that can be stored as JSON. If that isn't possible, the result is null. */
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
/** Copies the variables for editing. Incomplete ones are kept, although they would be dropped when saving. */
export function cloneGlobalVariables(variables: readonly GlobalVariable[]): GlobalVariable[] {
  return variables.map(variable => ({ ...variable, value: jsonSafeClone(variable.value) }))
}
