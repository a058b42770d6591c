import { groupEdgesBySource, isTriggerNode, reachableFrom } from '@shared/automations/graph.ts'
import { AUTOMATION_NODES } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'

type Detail = ClientToolConfirmation['details'][number]
type NameOfScript = (id: string) => string | null

/** Steps that only work out values for others. */
const HARMLESS = new Set<AutomationNode['type']>([
  'setVariableAction',
  'branchAction',
  'forEachAction',
  'waitForAiSessionAction',
  'readFileAction',
  'readGitDiffAction',
  'readScriptOutputAction',
  'readTaskAction',
])

export const startsItself = ({ nodes }: AutomationGraph): boolean =>
  nodes.some(node => isTriggerNode(node) && node.type !== 'manualTrigger')
/** The steps that follow these triggers and do something. */
function listDeeds({ edges, nodes }: AutomationGraph, triggers: readonly AutomationNode[]): AutomationNode[] {
  const reached = reachableFrom(
    triggers.map(({ id }) => id),
    groupEdgesBySource(edges),
  )
  return nodes.filter(node => reached.has(node.id) && !isTriggerNode(node) && !HARMLESS.has(node.type))
}
const ownTriggers = ({ nodes }: AutomationGraph) =>
  nodes.filter(node => isTriggerNode(node) && node.type !== 'manualTrigger')

/** One step with everything that was written into it, word by word. */
function describeStep(node: AutomationNode, nameOfScript: NameOfScript): Detail {
  const { fields, label } = AUTOMATION_NODES[node.type]
  const texts = Object.entries(fields).flatMap(([name, field]) => {
    const value = node.data[name]
    if (value === undefined || value === null || value === '' || value === false) return []
    const written = typeof value === 'string' ? value : JSON.stringify(value)
    const text = field.kind === 'script' ? (nameOfScript(written) ?? written) : written
    return text.trim() ? `${field.label}: ${text}` : []
  })
  return { label, value: texts.join('\n') || node.data.label || label }
}
export function describeSteps(
  graph: AutomationGraph,
  nameOfScript: NameOfScript,
  triggers = graph.nodes.filter(isTriggerNode),
): Detail[] {
  return [...triggers, ...listDeeds(graph, triggers)].map(node => describeStep(node, nameOfScript))
}

/** Whether it would do something without anybody there once it is on. */
export const runsUnattended = (graph: AutomationGraph): boolean =>
  listDeeds(graph, ownTriggers(graph)).length > 0

const contentOf = ({ edges, nodes }: AutomationGraph) =>
  JSON.stringify([
    nodes.map(({ data, id, type }) => [id, type, data]),
    edges.map(({ source, sourceHandle, target }) => [source, sourceHandle, target]),
  ])
/** Why the person must agree to a graph; null when they needn't. */
export function reasonToAsk(
  { enabled, graph: before }: Pick<Automation, 'enabled' | 'graph'>,
  next: AutomationGraph,
  /** There every change can be taken back. */
  isInEditor: boolean,
): string | null {
  if (contentOf(before) === contentOf(next)) return null
  if (enabled && runsUnattended(next)) return 'It is on, and runs by itself from now on as shown here.'
  const kept = new Set(next.nodes.map(({ id }) => id))
  const lost = before.nodes.filter(({ id }) => !kept.has(id)).length
  return lost && !isInEditor ? `${lost} of its steps are deleted for good.` : null
}
