/*
 * Joins the node groups into one catalog and derives from it the node types, their labels, icons
 * and descriptions, and lookups by type. The groups are the only source: a node added to one of
 * them appears in the type union and in the tables below. These are computed once when the module
 * loads, each from the ones above it, so their order matters.
 */
import { aiNodes } from './nodes/ai.ts'
import { contextNodes } from './nodes/context-gathering.ts'
import { controlNodes } from './nodes/control.ts'
import type { NodeRecord } from './nodes/define-nodes.ts'
import { networkNodes } from './nodes/network.ts'
import { scriptNodes } from './nodes/scripts.ts'
import { storageNodes } from './nodes/storage.ts'
import { systemNodes } from './nodes/system.ts'
import { taskNodes } from './nodes/tasks.ts'
import { triggerNodes } from './nodes/triggers.ts'
import type { AutomationDebugStep } from './records.ts'

/**
 * `as const` keeps the groups a tuple, from which the types below read the node names.
 */
export const NODE_GROUPS = [
  { id: 'triggers', label: 'Triggers', nodes: triggerNodes },
  { id: 'actions-scripts', label: 'Scripts', nodes: scriptNodes },
  { id: 'actions-ai', label: 'AI', nodes: aiNodes },
  { id: 'actions-control', label: 'Control & variables', nodes: controlNodes },
  { id: 'actions-storage', label: 'Storage', nodes: storageNodes },
  { id: 'actions-network', label: 'Network', nodes: networkNodes },
  { id: 'actions-context', label: 'Context gathering', nodes: contextNodes },
  { id: 'actions-system', label: 'System', nodes: systemNodes },
  { id: 'tasks', label: 'Tasks', nodes: taskNodes },
] as const

/**
 * The conditional type goes through the groups one by one. A plain keyof on their union would give
 * only the names common to all groups.
 */
type AllOf<T> = T extends { nodes: infer N } ? keyof N : never
export type AutomationNodeType = AllOf<(typeof NODE_GROUPS)[number]>
/** The actions that the backend implements one by one. Loops are part of the run itself. */
export type AutomationStepType = Exclude<Extract<AutomationNodeType, `${string}Action`>, 'forEachAction'>

/**
 * The empty object is the target, so the groups themselves stay unchanged. Of two equal names the
 * later group would win.
 */
export const AUTOMATION_NODES = Object.assign({}, ...NODE_GROUPS.map(({ nodes }) => nodes)) as Readonly<
  Record<AutomationNodeType, NodeRecord>
>
const TYPES = Object.keys(AUTOMATION_NODES) as AutomationNodeType[]
/**
 * Goes by the end of the name and includes "forEachAction", unlike AutomationStepType.
 */
export const AUTOMATION_ACTION_TYPES: readonly AutomationNodeType[] = TYPES.filter(type =>
  type.endsWith('Action'),
)
const TASK_NODE_TYPES = Object.keys(taskNodes) as readonly AutomationNodeType[]

type Column = Readonly<Record<AutomationNodeType, string>>
const column = (key: 'label' | 'icon' | 'description') =>
  Object.fromEntries(TYPES.map(type => [type, AUTOMATION_NODES[type][key]])) as Column
export const automationNodeTypeLabels = column('label')
export const automationNodeTypeIcons = column('icon')
export const automationNodeTypeDescriptions = column('description')

export function isKnownAutomationNodeType(type: unknown): type is AutomationNodeType {
  // With `in`, inherited names such as "toString" would pass as node types.
  return typeof type === 'string' && Object.hasOwn(AUTOMATION_NODES, type)
}
export function isTaskNodeType(type: AutomationNodeType): boolean {
  return TASK_NODE_TYPES.includes(type)
}
/** Whether the person can end the program of a running step. */
export const canKillStep = ({ nodeType, runtimeTarget }: AutomationDebugStep): boolean =>
  runtimeTarget?.kind === 'terminalSession' || AUTOMATION_NODES[nodeType].printedBy === 'shell'
/** The outputs of a node. A single output without a name is null. */
export function outputsOf(type: AutomationNodeType): readonly (string | null)[] {
  return AUTOMATION_NODES[type].outputs ?? [null]
}
