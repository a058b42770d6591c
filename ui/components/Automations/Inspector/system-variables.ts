import type { SystemVariableSchema } from '@shared/contract/automations.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

let schema: Promise<SystemVariableSchema[]> | undefined
/** Variables that each run defines itself. Loaded once, and again only after a failure. */
export function loadSystemVariableSchema(): Promise<SystemVariableSchema[]> {
  schema ??= invokeBackend('automation_system_variable_schema', null).catch(() => {
    schema = undefined
    return []
  })
  return schema
}
