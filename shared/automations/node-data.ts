/*
 * Builds the data of a node from the field definitions of its type, either from defaults or from
 * stored data. Both ways go through `build`, which differs only in where a value comes from.
 */
import { isPlainRecord } from '../value-coercers.ts'
import { AUTOMATION_NODES, type AutomationNodeType } from './node-catalog.ts'
import type { NodeField } from './nodes/field.ts'

type NodeData = { label: string; [field: string]: unknown }
function build(
  type: AutomationNodeType,
  label: unknown,
  valueOf: (key: string, field: NodeField) => unknown,
): NodeData {
  const { fields, label: usual, stored = [] } = AUTOMATION_NODES[type]
  // `stored` fixes the order of the first keys, and the set drops their repetition. Each name in
  // it must also be in `fields`, or the field passed on is undefined.
  const keys = new Set([...stored, ...Object.keys(fields)])
  const values = [...keys].map(key => [key, valueOf(key, fields[key]!)] as const)
  return {
    label: (typeof label === 'string' && label.trim()) || usual,
    ...Object.fromEntries(values.filter(([, value]) => value !== undefined)),
  }
}

export function defaultAutomationNodeData(type: AutomationNodeType): NodeData {
  return build(type, null, (_key, field) => ('fresh' in field ? field.fresh : field.rule(undefined)))
}
/** Keeps only the fields of the node's type, each with a valid value. */
export function normalizeAutomationNodeData(type: AutomationNodeType, stored: unknown): NodeData {
  const source = isPlainRecord(stored) ? stored : {}
  return build(type, source.label, (key, { rule }) => rule(source[key]))
}
