/*
 * Picks the catalog fields of a node type that apply to its current data and variables, and
 * resolves their texts for display.
 */
import { AUTOMATION_NODES, type AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { NodeField, NodeValues } from '@shared/automations/nodes/field.ts'

/** A field of the inspector, with texts that depend on the node's current data. */
export interface InspectorField {
  key: string
  field: NodeField
  help?: string
  placeholder?: string
}
export function listInspectorFields(
  type: AutomationNodeType,
  data: NodeValues,
  hasVariable: (name: string) => boolean,
): InspectorField[] {
  // `flatMap` lets a field vanish by returning an empty array, while the rest keep their catalog
  // order.
  return Object.entries(AUTOMATION_NODES[type].fields).flatMap(([key, field]) => {
    const { help, kind, needs, placeholder, shown } = field
    // A condition that a field leaves out doesn't hide it. `needs` is tested through the caller's
    // `hasVariable`, whereas `shown` sees only the node's data.
    if (kind === 'kept' || (shown && !shown(data)) || (needs && !hasVariable(needs))) return []
    return {
      key,
      field,
      help: typeof help === 'function' ? help(data) : help,
      placeholder: typeof placeholder === 'function' ? placeholder(hasVariable) : placeholder,
    }
  })
}
