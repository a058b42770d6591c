import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { actionFields } from './inspector/action-fields.ts'
import { agentFields } from './inspector/agent-fields.ts'
import { dataFields } from './inspector/data-fields.ts'
import type { Data, InspectorField, InspectorFields } from './inspector/field.ts'
import { taskFields } from './inspector/task-fields.ts'
import { triggerFields } from './inspector/trigger-fields.ts'

const FIELDS: InspectorFields = {
  ...triggerFields,
  ...actionFields,
  ...agentFields,
  ...dataFields,
  ...taskFields,
}

/** What can be set for a node as it is now. */
export function listInspectorFields(
  type: AutomationNodeType,
  data: Data,
  hasVariable: (name: string) => boolean,
): InspectorField[] {
  return (FIELDS[type] ?? []).filter(
    ({ lacks, needs, shown }) =>
      (!shown || shown(data)) && (!needs || hasVariable(needs)) && (!lacks || !hasVariable(lacks)),
  )
}
export function fieldValue(data: Data, key: string): unknown {
  const [first = '', inner] = key.split('.')
  return inner ? (data[first] as Data | undefined)?.[inner] : data[first]
}
export function withFieldValue(data: Data, key: string, value: unknown): Record<string, unknown> {
  const [first = '', inner] = key.split('.')
  return { ...data, [first]: inner ? { ...(data[first] as Data), [inner]: value } : value }
}
