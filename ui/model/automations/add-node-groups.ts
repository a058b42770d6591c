import {
  AUTOMATION_ACTION_TYPES,
  type AutomationNodeType,
  NODE_GROUPS,
} from '@shared/automations/node-catalog.ts'
import type { NodeRecord } from '@shared/automations/nodes/define-nodes.ts'

export interface AddNodeItem {
  id: string
  nodeType: AutomationNodeType
  label: string
  description: string
  icon: string
}
export interface AddNodeGroup {
  id: string
  label: string
  items: AddNodeItem[]
}
/** The node types that can be added, by group. Triggers are left out after a connection, because they can't follow a node. */
export function listAddNodeGroups(actionsOnly: boolean): AddNodeGroup[] {
  return NODE_GROUPS.map(({ id, label, nodes }) => ({
    id,
    label,
    items: (Object.entries(nodes) as [AutomationNodeType, NodeRecord][])
      .filter(([type]) => !actionsOnly || AUTOMATION_ACTION_TYPES.includes(type))
      .map(([nodeType, node]) => ({
        id: `automation-node:${nodeType}`,
        nodeType,
        label: node.label,
        description: node.description,
        icon: `i-lucide-${node.icon}`,
      })),
  })).filter(({ items }) => items.length)
}
