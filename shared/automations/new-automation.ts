import { createPrefixedId } from './ids.ts'
import type { AutomationNodeType } from './node-catalog.ts'
import { defaultAutomationNodeData } from './node-data.ts'
import { normalizeAutomation } from './normalize.ts'
import type { Automation, AutomationNode } from './records.ts'

export function createAutomationNode(
  type: AutomationNodeType,
  { x, y }: { x: number; y: number },
  id = createPrefixedId('node'),
): AutomationNode {
  return { id, type, position: { x, y }, data: defaultAutomationNodeData(type) }
}

/** A trigger by hand that runs a script. */
export function newAutomation(projectId: string, name = 'New automation'): Automation {
  const trigger = createAutomationNode('manualTrigger', { x: 80, y: 120 }, createPrefixedId('trigger'))
  const action = createAutomationNode('runScriptAction', { x: 360, y: 120 }, createPrefixedId('action'))
  const edge = { id: createPrefixedId('edge'), source: trigger.id, target: action.id, sourceHandle: null }
  const graph = { nodes: [trigger, action], edges: [edge], viewport: { x: 0, y: 0, zoom: 1 } }
  const id = createPrefixedId('automation')
  const automation = { id, projectId, name, enabled: true, graph, updatedAt: new Date().toISOString() }
  return normalizeAutomation(automation, [projectId])
}
/** Changes of the copy don't reach the original. */
export function cloneAutomation(automation: Automation): Automation {
  const { edges, nodes } = automation.graph
  const copies = nodes.map(node => ({ ...node, position: { ...node.position }, data: { ...node.data } }))
  return { ...automation, graph: { ...automation.graph, nodes: copies, edges: [...edges] } }
}
export function copyAutomationRecord(source: Automation, { name }: { name?: string } = {}): Automation {
  const copy = {
    ...cloneAutomation(source),
    id: createPrefixedId('automation'),
    name: name ?? `${source.name} copy`,
    enabled: false,
    updatedAt: new Date().toISOString(),
  }
  return normalizeAutomation(copy, [source.projectId])
}
