/*
 * Builds new automations and copies of existing ones. A new one is a trigger joined by one edge to
 * an action, both with the default data of their types. New and copied records get a fresh id and
 * time, and then pass through normalizeAutomation with their own project as the only one in its
 * list.
 */
import type { TaskWorkflowStep } from '../contract/task-records.ts'
import { createPrefixedId } from '../ids.ts'
import type { AutomationNodeType } from './node-catalog.ts'
import { defaultAutomationNodeData } from './node-data.ts'
import { normalizeAutomation } from './normalize.ts'
import type { Automation, AutomationNode } from './records.ts'

export function createAutomationNode(
  type: AutomationNodeType,
  { x, y }: { x: number; y: number },
  id = createPrefixedId('node'),
): AutomationNode {
  // The position is rebuilt from x and y, so the node doesn't share the caller's object.
  return { id, type, position: { x, y }, data: defaultAutomationNodeData(type) }
}

type Steps = [trigger: AutomationNodeType, action: AutomationNodeType]
function startWith(
  [triggerType, actionType]: Steps,
  own: Pick<Automation, 'enabled' | 'name' | 'projectId'>,
  triggerData: Record<string, unknown> = {},
): Automation {
  const trigger = createAutomationNode(triggerType, { x: 80, y: 120 }, createPrefixedId('trigger'))
  const action = createAutomationNode(actionType, { x: 360, y: 120 }, createPrefixedId('action'))
  // Must come after the defaults, which it overwrites, and before the normalization below.
  Object.assign(trigger.data, triggerData)
  // A null handle stands for the single unnamed output of the trigger, as in outputsOf.
  const edge = { id: createPrefixedId('edge'), source: trigger.id, target: action.id, sourceHandle: null }
  const graph = { nodes: [trigger, action], edges: [edge], viewport: { x: 0, y: 0, zoom: 1 } }
  const id = createPrefixedId('automation')
  return normalizeAutomation({ ...own, id, graph, updatedAt: new Date().toISOString() }, [own.projectId])
}
/** An automation that runs a script when it is started by hand. */
export function newAutomation(projectId: string, name = 'New automation'): Automation {
  return startWith(['manualTrigger', 'runScriptAction'], { projectId, name, enabled: true })
}
/** An automation for a task step. It is disabled, because it doesn't do anything yet. */
export function newTaskStepAutomation(
  projectId: string,
  name: string,
  { size, step }: { step: TaskWorkflowStep; size: string },
): Automation {
  const steps: Steps = ['taskWorkflowTrigger', 'completeTaskStepAction']
  return startWith(steps, { projectId, name, enabled: false }, { steps: [step], sizes: [size] })
}
/** A copy whose changes don't affect the original. */
function cloneAutomation(automation: Automation): Automation {
  const { edges, nodes } = automation.graph
  // The nodes keep their ids, so the copied edges still connect the right ones.
  const copies = nodes.map(node => ({ ...node, position: { ...node.position }, data: { ...node.data } }))
  return { ...automation, graph: { ...automation.graph, nodes: copies, edges: [...edges] } }
}
export function copyAutomationRecord(source: Automation, { name }: { name?: string } = {}): Automation {
  // The new values follow the spread and so replace those of the source. A copy is disabled even
  // if its source is enabled.
  const copy = {
    ...cloneAutomation(source),
    id: createPrefixedId('automation'),
    name: name ?? `${source.name} copy`,
    enabled: false,
    updatedAt: new Date().toISOString(),
  }
  return normalizeAutomation(copy, [source.projectId])
}
