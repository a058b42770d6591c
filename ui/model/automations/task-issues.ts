/*
 * Checks a graph for problems with loops, task steps, task sizes and automations that compete for
 * the same tasks. The checks return nothing: each appends to the list of issues that the caller
 * passes, so the order of calls is the order of the issues. They share no other state and leave
 * the graph as it is.
 */
import { forEachBodyNodes, isTaskWorkflowTrigger, needsTaskContext } from '@shared/automations/graph.ts'
import type { Automation, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import type { TaskSize } from '@shared/task-sizes.ts'
import type { AutomationIssue } from './issues.ts'

type Sizes = readonly Pick<TaskSize, 'id' | 'label'>[]
/**
 * Node data is untyped, so a value that isn't a list counts as an empty one.
 */
const listOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])

/** Steps of a loop that are also entered from outside, and those whose outcome gets lost in it. */
export function checkLoops(graph: AutomationGraph, issues: AutomationIssue[]): void {
  const nodes = new Map(graph.nodes.map(node => [node.id, node]))
  for (const { data, id: loopId, type } of graph.nodes) {
    if (type !== 'forEachAction') continue
    const body = forEachBodyNodes(graph, loopId)
    // Targets of edges that come from outside the body. The loop's own `each` edge is the proper
    // entrance and is left out, but its other exits count as outside. With `loop:each>a` and
    // `start>a`, the second edge puts `a` in this set.
    const escaping = new Set(
      graph.edges
        .filter(
          ({ source, sourceHandle }) => !body.has(source) && (source !== loopId || sourceHandle !== 'each'),
        )
        .map(({ target }) => target),
    )
    for (const nodeId of body) {
      const node = nodes.get(nodeId)
      if (!node) continue
      const place = `"${node.data.label}" is in the body of For each "${data.label}"`
      if (escaping.has(nodeId)) {
        const message = `${place} but is also reachable from outside it.`
        issues.push({ nodeId, severity: 'error', code: 'forEachBodyEscapes', message })
      }
      // Independent of the check above, so one step can get both issues.
      if (node.type === 'completeTaskStepAction') {
        const message = `${place}: an iteration's variables never reach the run, so the step outcome is lost.`
        issues.push({ nodeId, severity: 'warning', code: 'taskStepOutcomeInForEach', message })
      }
    }
  }
}

/** Only a task's workflow has a step to complete; the other steps can also work on a task that was moved. */
export function checkTaskContext({ nodes }: AutomationGraph, issues: AutomationIssue[]): void {
  // A status trigger provides a task but no workflow step. It therefore satisfies the other task
  // actions, but not the one that completes a step.
  const hasWorkflow = nodes.some(isTaskWorkflowTrigger)
  const hasTask = hasWorkflow || nodes.some(({ type }) => type === 'taskStatusTrigger')
  for (const node of nodes) {
    const isServed = node.type === 'completeTaskStepAction' ? hasWorkflow : hasTask
    if (isServed || !needsTaskContext(node)) continue
    const message = `"${node.data.label}" acts on the workflow's task, but no Task workflow trigger starts this automation.`
    issues.push({ nodeId: node.id, severity: 'error', code: 'taskNodeWithoutTaskTrigger', message })
  }
}

export function checkTaskSizes({ nodes }: AutomationGraph, sizes: Sizes, issues: AutomationIssue[]): void {
  for (const { data, id: nodeId, type } of nodes) {
    // A size that contains `{{` is known only when the run fills in the template, so it isn't
    // checked. An empty size names nothing.
    const size = type === 'updateTaskAction' && typeof data.size === 'string' ? data.size.trim() : ''
    const named =
      type === 'taskWorkflowTrigger' ? listOf(data.sizes) : size && !size.includes('{{') ? [size] : []
    // The trigger holds a list and the action a single value, under different names. The issue has
    // to point at the field that exists on the node.
    const field = type === 'taskWorkflowTrigger' ? 'sizes' : 'size'
    for (const name of named)
      if (!sizes.some(({ id }) => id === name)) {
        const message = `Unknown size '${name}'.`
        issues.push({ nodeId, severity: 'warning', code: 'unknownTaskSize', message, field })
      }
  }
}

/** Which steps of which tasks a trigger takes on, in words. */
function handledBy({ data }: AutomationNode, sizes: Sizes): string[] {
  // An unknown size is still listed, by its id in capitals: `gone` becomes `GONE`.
  const labels = listOf(data.sizes).map(id => sizes.find(size => size.id === id)?.label ?? id.toUpperCase())
  // Each step is combined with each size, so one step with two sizes gives two entries. Without
  // steps or without sizes there are none.
  return listOf(data.steps).flatMap(step => labels.map(label => `${step} · ${label}`))
}
/** Of several automations for the same step only one runs. */
export function checkWorkflowOverlap(
  { nodes }: AutomationGraph,
  own: Automation,
  all: readonly Automation[],
  sizes: Sizes,
  issues: AutomationIssue[],
): void {
  // A disabled automation takes on no tasks, so it can't compete.
  if (!own.enabled) return
  const others = all
    .filter(({ enabled, id, projectId }) => enabled && id !== own.id && projectId === own.projectId)
    .map(({ graph, name }) => ({
      name,
      handled: new Set(graph.nodes.filter(isTaskWorkflowTrigger).flatMap(node => handledBy(node, sizes))),
    }))
  for (const trigger of nodes.filter(isTaskWorkflowTrigger)) {
    // The entries are compared as text, so both sides must be built with the same `sizes`.
    const mine = new Set(handledBy(trigger, sizes))
    for (const { handled, name } of others) {
      const both = [...handled].filter(item => mine.has(item))
      if (!both.length) continue
      const message = `"${name}" also handles ${both.join(', ')}; the most recently updated automation runs.`
      issues.push({ nodeId: trigger.id, severity: 'warning', code: 'taskWorkflowOverlap', message })
    }
  }
}
