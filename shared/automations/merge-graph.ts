import { mergeChanges, mergeLists } from '../merge-edited-records.ts'
import type { AutomationGraph, AutomationNode } from './records.ts'

/** Merges the changes of a node. If its type was changed, `mine` wins, because data of different types can't be merged. */
const mergeNode = (base: AutomationNode, mine: AutomationNode, now: AutomationNode) =>
  mine.type === now.type ? (mergeChanges(base, mine, now) as AutomationNode) : mine

/** Merges changes of the same graph from two places. Where both changed the same field, `mine` wins. */
export function mergeAutomationGraphs(
  base: AutomationGraph,
  mine: AutomationGraph,
  now: AutomationGraph,
): AutomationGraph {
  const nodes = mergeLists(base.nodes, mine.nodes, now.nodes, mergeNode)
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = mergeLists(base.edges, mine.edges, now.edges, (_, own) => own)
  return { ...mine, nodes, edges: edges.filter(({ source, target }) => ids.has(source) && ids.has(target)) }
}
