import type { SystemVariableSchema } from '@shared/contract/automations.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

let schema: Promise<SystemVariableSchema[]> | undefined
/** What every run knows by itself; asked for once, and again only if that failed. */
export function loadSystemVariableSchema(): Promise<SystemVariableSchema[]> {
  schema ??= invokeBackend('automation_system_variable_schema', null).catch(() => {
    schema = undefined
    return []
  })
  return schema
}
