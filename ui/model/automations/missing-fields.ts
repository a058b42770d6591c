/*
 * Finds empty required fields and broken rules of a node from what the catalog declares for its
 * type.
 */
import { AUTOMATION_NODES, type AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { isBlank } from '@shared/automations/nodes/define-nodes.ts'
import type { NodeValues } from '@shared/automations/nodes/field.ts'

export function findMissingFields(
  type: AutomationNodeType,
  data: NodeValues,
): { field: string; message: string }[] {
  const { checks = [], fields } = AUTOMATION_NODES[type]
  // Lists need their own test: an empty array counts as empty, while other values are left to
  // `isBlank`.
  const isEmpty = (value: unknown) => (Array.isArray(value) ? !value.length : isBlank(value))
  // A field is required exactly when it declares a `missing` message.
  const missing = Object.entries(fields).flatMap(([field, { missing: message }]) =>
    message && isEmpty(data[field]) ? { field, message } : [],
  )
  const wrong = checks
    .filter(({ fails }) => fails(data))
    .map(({ field, message }) => ({
      field,
      message: typeof message === 'function' ? message(data) : message,
    }))
  // The two lists are not merged by field, so one field can appear in both.
  return [...missing, ...wrong]
}
