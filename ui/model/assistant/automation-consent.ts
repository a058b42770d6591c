/*
 * Decides whether a person has to confirm a changed automation graph, and words the reasons.
 * reasonToAsk compares the graph before with the next one and joins the reasons that apply.
 * Whether steps would run is found by following the connections from a set of triggers; what is
 * lost is found by comparing steps by id and connections by their ends. The same walk along the
 * connections supplies the rows that describe the steps to the person.
 */
import { groupEdgesBySource, isTriggerNode, reachableFrom } from '@shared/automations/graph.ts'
import { AUTOMATION_NODES } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'

type Detail = ClientToolConfirmation['details'][number]
type NameOfScript = (id: string) => string | null

/**
 * A trigger that isn't manual is enough here, even with no step behind it; runsUnattended also
 * demands a reachable step that changes something.
 */
export const startsItself = ({ nodes }: AutomationGraph): boolean =>
  nodes.some(node => isTriggerNode(node) && node.type !== 'manualTrigger')
/** The steps reachable from these triggers that change something. */
function listDeeds({ edges, nodes }: AutomationGraph, triggers: readonly AutomationNode[]): AutomationNode[] {
  const reached = reachableFrom(
    triggers.map(({ id }) => id),
    groupEdgesBySource(edges),
  )
  // Filtering the nodes keeps the order of the graph. Triggers are left out because describeSteps
  // puts them in front itself, and a lone trigger is no deed.
  return nodes.filter(
    node => reached.has(node.id) && !isTriggerNode(node) && !AUTOMATION_NODES[node.type].changesNothing,
  )
}
const ownTriggers = ({ nodes }: AutomationGraph) =>
  nodes.filter(node => isTriggerNode(node) && node.type !== 'manualTrigger')

/**
 * Looks into objects and arrays: { a: '', b: [null] } is empty, { a: 0 } is filled. The number 0
 * counts as a value, false doesn't.
 */
const isFilled = (value: unknown): boolean =>
  typeof value === 'object' && value !== null
    ? Object.values(value).some(isFilled)
    : value !== undefined && value !== null && value !== '' && value !== false
function describeStep(node: AutomationNode, nameOfScript: NameOfScript): Detail {
  const { fields, label } = AUTOMATION_NODES[node.type]
  // Goes by the fields of the catalog, so data without a field there isn't shown. A script appears
  // by its name, or by its id if nameOfScript returns null.
  const texts = Object.entries(fields).flatMap(([name, field]) => {
    const value = node.data[name]
    if (!isFilled(value)) return []
    const written = typeof value === 'string' ? value : JSON.stringify(value)
    const text = field.kind === 'script' ? (nameOfScript(written) ?? written) : written
    return text.trim() ? `${field.label}: ${text}` : []
  })
  // Without a filled field the row falls back to the step's own label, then to that of its type.
  return { label, value: texts.join('\n') || node.data.label || label }
}
export function describeSteps(
  graph: AutomationGraph,
  nameOfScript: NameOfScript,
  triggers = graph.nodes.filter(isTriggerNode),
): Detail[] {
  // Passing fewer triggers also narrows the steps to those reachable from them.
  return [...triggers, ...listDeeds(graph, triggers)].map(node => describeStep(node, nameOfScript))
}

/** Whether the graph changes something without being started by the person, once it is enabled. */
export const runsUnattended = (graph: AutomationGraph): boolean =>
  listDeeds(graph, ownTriggers(graph)).length > 0

/**
 * The order of steps, edges and keys in data counts, so a reordered graph is a different one. Ids
 * of edges are left out.
 */
const contentOf = ({ edges, nodes }: AutomationGraph) =>
  JSON.stringify([
    nodes.map(({ data, id, type }) => [id, type, data]),
    edges.map(({ source, sourceHandle, target }) => [source, sourceHandle, target]),
  ])
/** Whether two graphs have the same steps and connections. The positions of the steps don't matter. */
export const isSameGraph = (one: AutomationGraph, other: AutomationGraph): boolean =>
  contentOf(one) === contentOf(other)

const MAX_NAMED = 5
function listNames(nodes: readonly AutomationNode[]): string {
  const names = nodes
    .slice(0, MAX_NAMED)
    .map(({ data, type }) => `"${data.label || AUTOMATION_NODES[type].label}"`)
  // Seven steps give five names and then "2 more".
  return [...names, ...(nodes.length > MAX_NAMED ? [`${nodes.length - MAX_NAMED} more`] : [])].join(', ')
}
/** Names the steps that the new graph deletes or overwrites; null if nothing is lost. */
function describeLoss(before: AutomationGraph, next: AutomationGraph): string | null {
  const after = new Map(next.nodes.map(node => [node.id, node]))
  const gone = before.nodes.filter(({ id }) => !after.has(id))
  const rewritten = before.nodes.filter(({ data, id, type }) => {
    const now = after.get(id)
    // Only values that were filled can be lost: a body going from '' to 'more' is no rewrite, but
    // a filled field that is missing afterwards is. The label may change freely. This reads now
    // unchecked, so the return below must test now first.
    const isChanged = ([name, value]: [string, unknown]) =>
      name !== 'label' && isFilled(value) && JSON.stringify(value) !== JSON.stringify(now!.data[name])
    return now && (now.type !== type || Object.entries(data).some(isChanged))
  })
  // Edges of a deleted step are skipped, as the deletion is already named. An edge made anew with
  // another id but the same ends and handle isn't cut.
  const cut = before.edges.filter(
    ({ source, sourceHandle, target }) =>
      after.has(source) &&
      after.has(target) &&
      !next.edges.some(
        edge => edge.source === source && edge.target === target && edge.sourceHandle === sourceHandle,
      ),
  )
  const parts = [
    gone.length && `deletes ${listNames(gone)}`,
    rewritten.length && `rewrites ${listNames(rewritten)}`,
    cut.length && `cuts ${cut.length === 1 ? 'a connection' : `${cut.length} connections`}`,
  ].filter(Boolean)
  return parts.length ? `For good, this ${parts.join(' and ')}.` : null
}
/** Why the person must confirm a changed graph; null if they needn't. `mayRun` tells if the agent may run commands unasked. */
export function reasonToAsk(
  { enabled, graph: before }: Pick<Automation, 'enabled' | 'graph'>,
  next: AutomationGraph,
  isInEditor: boolean,
  mayRun: boolean,
): string | null {
  // Comes first so that merely moving steps raises no question, even if the automation is on and
  // runs unattended.
  if (isSameGraph(before, next)) return null
  // The second reason depends neither on enabled nor on the editor. Reasons that don't apply are
  // false or null and drop out; if none is left, the empty text becomes null.
  const reasons = [
    enabled && runsUnattended(next) && 'It is on, and runs by itself from now on as shown here.',
    !mayRun &&
      listDeeds(next, next.nodes.filter(isTriggerNode)).length > 0 &&
      'Whoever starts it runs these steps.',
    !isInEditor && describeLoss(before, next),
  ].filter(Boolean)
  return reasons.join(' ') || null
}
