import { mergeChanges, mergeLists } from '../merge-changes.ts'
import type { AutomationGraph, AutomationNode } from './records.ts'

/** Fields of another kind of step mean something else. */
const mergeNode = (base: AutomationNode, mine: AutomationNode, now: AutomationNode) =>
  mine.type === now.type ? (mergeChanges(base, mine, now) as AutomationNode) : mine

/** A graph that was edited in one place while somebody changed it in another: each loses only what both have changed. */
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
