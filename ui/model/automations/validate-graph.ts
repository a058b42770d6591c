/*
 * Runs all checks on one automation graph and gathers the results in a single array of issues. The
 * array is created once and handed to each check, which appends to it, so the order of the calls
 * is the order of the issues. Problems of single nodes come first, then loops and tasks, then
 * reachability, and last the variables. Projects, scripts, sizes, statuses and global variables
 * come from the caller; nothing is loaded here.
 */
import { groupEdgesBySource, isTriggerNode, reachableFrom } from '@shared/automations/graph.ts'
import { isTaskNodeType } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import type { TaskStatus } from '@shared/contract/task-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { TaskSize } from '@shared/task-sizes.ts'
import {
  type AutomationIssue,
  checkCronTrigger,
  checkReservedOutputVariables,
  checkStructuredOutputSchema,
} from './issues.ts'
import { listSeeds } from './template-variables.ts'
import { checkVariables } from './variable-references.ts'
import {
  checkForEachNodes,
  checkMissingFields,
  checkTaskNodes,
  checkTaskSizes,
  checkTaskStatuses,
  checkWorkflowOverlap,
} from './workflow-checks.ts'

interface Known {
  projects: readonly Project[]
  globalVariables: readonly Pick<GlobalVariable, 'name'>[]
  sizes?: readonly TaskSize[]
  /** Statuses of tasks; empty until loaded. */
  statuses?: readonly TaskStatus[]
  /** The automation that is checked, and all automations. */
  automation?: Automation | null
  automations?: readonly Automation[]
}

export function validateAutomationGraph(graph: AutomationGraph, known: Known): AutomationIssue[] {
  const { nodes } = graph
  const issues: AutomationIssue[] = []
  const triggers = nodes.filter(isTriggerNode)
  // Among the codes that pass through here, only an unreachable node is a warning. Without a field
  // name, the issue has no `field` key at all.
  const report = (code: AutomationIssue['code'], nodeId: string | null, message: string, field?: string) =>
    issues.push({
      nodeId,
      severity: code === 'unreachableNode' ? 'warning' : 'error',
      code,
      message,
      ...(field && { field }),
    })

  for (const type of graph.unavailableNodeTypes ?? [])
    report('unavailableNodeType', null, `Unavailable node type: ${type}. Rebuild this workflow.`)
  if (nodes.length && !triggers.length)
    report('noTriggers', null, 'Graph contains action nodes but no trigger — nothing will ever fire.')
  const projectIds = new Set(known.projects.map(({ id }) => id))
  // A script counts as known if any project has it, whichever project the node names.
  const scriptIds = new Set(
    known.projects.flatMap(({ scriptGroups }) =>
      scriptGroups.flatMap(({ scripts }) => scripts.map(({ id }) => id)),
    ),
  )
  for (const node of nodes) {
    const { data, id, type } = node
    // Loops and task nodes are skipped because checkForEachNodes and checkTaskNodes call
    // checkMissingFields for them. Without this condition their missing fields would be reported
    // twice.
    if (type !== 'forEachAction' && !isTaskNodeType(type)) checkMissingFields(node, issues)
    checkReservedOutputVariables(node, issues)
    const { projectId, scriptId } = data
    if (
      typeof scriptId === 'string' &&
      scriptId &&
      data.targetKind !== 'customScript' &&
      !scriptIds.has(scriptId)
    )
      report('unknownScriptRef', id, `Script "${scriptId}" no longer exists.`, 'scriptId')
    // An id with "{{" gets its value only when the automation runs, so it can't be compared with
    // the known projects.
    const namesProject = typeof projectId === 'string' && projectId && !projectId.includes('{{')
    if (namesProject && !projectIds.has(projectId))
      report('unknownProjectRef', id, `Project "${projectId}" no longer exists.`, 'projectId')
    checkCronTrigger(node, issues)
    checkStructuredOutputSchema(node, issues)
  }
  checkForEachNodes(graph, issues)
  checkTaskNodes(graph, issues)
  const { automation, automations = [], sizes, statuses } = known
  // Against an empty list every status name would look unknown.
  if (statuses?.length) checkTaskStatuses(nodes, statuses, issues)
  if (sizes) checkTaskSizes(nodes, sizes, issues)
  if (automation) checkWorkflowOverlap(nodes, automation, automations, sizes ?? [], issues)
  // Grouped once, for both the search from the triggers and the check of variables.
  const edges = groupEdgesBySource(graph.edges)
  const reached = reachableFrom(
    triggers.map(({ id }) => id),
    edges,
  )
  for (const { data, id } of nodes)
    if (!reached.has(id))
      report('unreachableNode', id, `Action "${data.label}" is not reachable from any trigger.`)
  // These names count as set before any node runs, so reading them needs no producer upstream.
  const names = [...known.globalVariables.map(({ name }) => name), ...listSeeds(nodes)]
  checkVariables(nodes, edges, new Set(names), issues)
  return issues
}
