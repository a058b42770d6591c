/*
 * Checks the parts of a graph that concern loops and task workflows. Each exported check looks at
 * the nodes it cares about and appends to the array of issues it is given; none of them returns a
 * result or changes the graph. Most need only the graph or its nodes, while sizes, statuses and
 * other automations are passed in to compare with. Checks of loops rely on forEachBodyNodes to
 * tell which nodes belong to a body.
 */
import { forEachBodyNodes, isTaskWorkflowTrigger, needsTaskContext } from '@shared/automations/graph.ts'
import { isTaskNodeType } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import type { TaskStatus } from '@shared/contract/task-records.ts'
import type { TaskSize } from '@shared/task-sizes.ts'
import { findStatusByName } from '@shared/tasks/workflow-rules.ts'
import { trimmedText } from '@shared/value-coercers.ts'
import { type AutomationIssue, missingFieldIssue } from './issues.ts'
import { listSeeds } from './template-variables.ts'
import { findMissingFields } from './missing-fields.ts'

const nameOf = ({ data, type }: AutomationNode) => data.label || type
/**
 * Fields of a node may hold anything, so a value that isn't an array counts as an empty list, and
 * its members are made strings.
 */
const listOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])

export function checkMissingFields(node: AutomationNode, issues: AutomationIssue[]): void {
  for (const { field, message } of findMissingFields(node.type, node.data))
    issues.push(missingFieldIssue(node, field, message))
}

const listLoops = ({ nodes }: AutomationGraph) => nodes.filter(({ type }) => type === 'forEachAction')
const placeIn = (node: AutomationNode, loop: AutomationNode) =>
  `"${nameOf(node)}" is in the body of For each "${nameOf(loop)}"`

/** Checks the fields of loops, and that their bodies can't be entered from outside. */
export function checkForEachNodes(graph: AutomationGraph, issues: AutomationIssue[]): void {
  for (const loop of listLoops(graph)) {
    checkMissingFields(loop, issues)
    const body = forEachBodyNodes(graph, loop.id)
    const entered = new Set(
      graph.edges
        .filter(({ source, sourceHandle }) => {
          // A body may be entered through the loop's own 'each' handle and from nodes inside the
          // body. Every other edge counts as coming from outside, including one from another
          // handle of the same loop.
          const isOwn = source === loop.id && sourceHandle === 'each'
          return !isOwn && !body.has(source)
        })
        .map(({ target }) => target),
    )
    // `entered` also holds targets that have nothing to do with the body, so both conditions are
    // needed. Only the node that an outside edge points to is reported, not the nodes after it in
    // the body.
    for (const node of graph.nodes)
      if (body.has(node.id) && entered.has(node.id))
        issues.push({
          nodeId: node.id,
          severity: 'error',
          code: 'forEachBodyEscapes',
          message: `${placeIn(node, loop)} but is also reachable from outside it.`,
        })
  }
}

/** Checks that task nodes have a task, and warns if a loop body completes a task step, which has no effect. */
export function checkTaskNodes(graph: AutomationGraph, issues: AutomationIssue[]): void {
  const hasWorkflow = graph.nodes.some(isTaskWorkflowTrigger)
  // Other triggers than the task workflow may supply `task`, so this is asked separately from
  // `hasWorkflow`.
  const hasTask = listSeeds(graph.nodes).includes('task')
  for (const node of graph.nodes) {
    if (isTaskNodeType(node.type)) checkMissingFields(node, issues)
    // Completing a step makes sense only in a run that a task workflow trigger can start. For
    // other nodes that need a task, it is enough that `task` is among the seeds.
    if (needsTaskContext(node) && (node.type === 'completeTaskStepAction' ? !hasWorkflow : !hasTask))
      issues.push({
        nodeId: node.id,
        severity: 'error',
        code: 'taskNodeWithoutTaskTrigger',
        message: `"${nameOf(node)}" acts on the workflow's task, but no Task workflow trigger starts this automation.`,
      })
  }
  const ends = graph.nodes.filter(({ type }) => type === 'completeTaskStepAction')
  // Loop bodies are only worked out if some node completes a step. A node that lies in the bodies
  // of several loops gets a warning for each.
  for (const loop of ends.length ? listLoops(graph) : []) {
    const body = forEachBodyNodes(graph, loop.id)
    for (const node of ends)
      if (body.has(node.id))
        issues.push({
          nodeId: node.id,
          severity: 'warning',
          code: 'taskStepOutcomeInForEach',
          message: `${placeIn(node, loop)}: an iteration's variables never reach the run, so the step outcome is lost.`,
        })
  }
}

export function checkTaskSizes(
  nodes: readonly AutomationNode[],
  sizes: readonly TaskSize[],
  issues: AutomationIssue[],
): void {
  const isKnown = (size: string) => sizes.some(({ id }) => id === size)
  for (const { data, id, type } of nodes) {
    // Only an update of a task names a single size. It is trimmed, and an empty one means there is
    // nothing to check.
    const size = type === 'updateTaskAction' && typeof data.size === 'string' ? data.size.trim() : ''
    // A trigger has a list of sizes, which is compared as it is. With the known ids 's' and 'm',
    // the list ['s', 'xxl'] gives one warning, for 'xxl'. A single size that contains a template
    // is skipped, as its value isn't known yet.
    const named =
      type === 'taskWorkflowTrigger' ? listOf(data.sizes) : size && !size.includes('{{') ? [size] : []
    const field = type === 'taskWorkflowTrigger' ? 'sizes' : 'size'
    for (const unknown of named.filter(one => !isKnown(one)))
      issues.push({
        nodeId: id,
        severity: 'warning',
        code: 'unknownTaskSize',
        message: `Unknown size '${unknown}'.`,
        field,
      })
  }
}

/**
 * The fields that hold the name of a status, by type of node. A type without an entry has nothing
 * to check, so a new node type with a status field must be added here to be covered.
 */
const STATUS_FIELDS: Partial<Record<AutomationNode['type'], readonly string[]>> = {
  taskStatusTrigger: ['from', 'to'],
  createTaskAction: ['status'],
  moveTaskAction: ['status'],
}
/** Reports triggers with an unknown status, because they would never fire. */
export function checkTaskStatuses(
  nodes: readonly AutomationNode[],
  statuses: readonly TaskStatus[],
  issues: AutomationIssue[],
): void {
  for (const { data, id: nodeId, type } of nodes)
    for (const field of STATUS_FIELDS[type] ?? []) {
      const name = trimmedText((data as Record<string, unknown>)[field])
      // An empty field names no status, and a template gets its value only when the automation
      // runs.
      if (!name || name.includes('{{') || findStatusByName(statuses, name)) continue
      const message = `There is no status “${name}”. There are ${statuses.map(({ label }) => label).join(', ')}.`
      issues.push({ nodeId, severity: 'error', code: 'unknownTaskStatus', message, field })
    }
}

/** The combinations of step and size that a task workflow handles. */
function taskWorkflowStepSizeKeys({ data }: AutomationNode): string[] {
  // Every step is paired with every size: the steps ['plan', 'build'] and sizes ['s', 'm'] give
  // four keys. If either list is empty there are no keys, and so no overlap. The separator must
  // match the one in taskWorkflowKeyLabel.
  return listOf(data.steps).flatMap(step => listOf(data.sizes).map(size => `${step}\0${size}`))
}
function taskWorkflowKeyLabel(key: string, labelOf: (size: string) => string): string {
  const [step, size = ''] = key.split('\0')
  return `${step} · ${labelOf(size)}`
}
/** Warns if another automation handles the same tasks, because only one of them will run. */
export function checkWorkflowOverlap(
  nodes: readonly AutomationNode[],
  automation: Automation,
  automations: readonly Automation[],
  sizes: readonly TaskSize[],
  issues: AutomationIssue[],
): void {
  // A disabled automation doesn't compete for tasks, so nothing is reported until it is enabled.
  if (!automation.enabled) return
  // The automation itself is excluded by its id, because the list may contain a stored copy of it
  // that handles the same keys as the nodes being checked.
  const others = automations.filter(
    ({ enabled, id, projectId }) => enabled && id !== automation.id && projectId === automation.projectId,
  )
  // The sizes serve only for the labels here. Without a match the id is shown in capitals, so
  // 'plan' with an unknown size 's' reads "plan · S".
  const labelOf = (size: string) => sizes.find(({ id }) => id === size)?.label ?? size.toUpperCase()
  for (const trigger of nodes.filter(isTaskWorkflowTrigger)) {
    const own = new Set(taskWorkflowStepSizeKeys(trigger))
    for (const { graph, name } of others) {
      const handled = graph.nodes.filter(isTaskWorkflowTrigger).flatMap(taskWorkflowStepSizeKeys)
      // Two triggers of the other automation may handle the same key, and the set keeps it from
      // being listed twice. There is one warning for each pair of trigger and automation, with all
      // shared keys in it.
      const shared = [...new Set(handled)]
        .filter(key => own.has(key))
        .map(key => taskWorkflowKeyLabel(key, labelOf))
      if (shared.length)
        issues.push({
          nodeId: trigger.id,
          severity: 'warning',
          code: 'taskWorkflowOverlap',
          message: `"${name}" also handles ${shared.join(', ')}; the most recently updated automation runs.`,
        })
    }
  }
}
