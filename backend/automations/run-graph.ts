import type { AutomationEdge, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { groupEdgesBySource, reachableFrom } from '@shared/automations/graph.ts'

/** The output at which a node was left. Null if it has only one, undefined if it didn't run. */
export type WayOut = string | null | undefined

/** Finds connections that lead back to an earlier node. They are ignored, so that each node runs only once. */
function findBackEdges(
  starts: readonly string[],
  edges: ReadonlyMap<string, readonly AutomationEdge[]>,
): Set<AutomationEdge> {
  const back = new Set<AutomationEdge>()
  const state = new Map<string, 'open' | 'done'>()
  const stack = starts.map(id => ({ id, next: 0 }))
  while (stack.length) {
    const top = stack.at(-1)!
    if (top.next === 0 && state.get(top.id) === 'done') {
      stack.pop()
      continue
    }
    state.set(top.id, 'open')
    const edge = edges.get(top.id)?.[top.next++]
    if (!edge) {
      state.set(top.id, 'done')
      stack.pop()
    } else if (state.get(edge.target) === 'open') back.add(edge)
    else if (!state.has(edge.target)) stack.push({ id: edge.target, next: 0 })
  }
  return back
}

/** The way through a graph. It is planned once, and used for all passes of a loop. */
export interface GraphWalk {
  first: readonly AutomationEdge[]
  nodes: ReadonlyMap<string, AutomationNode>
  bySource: ReadonlyMap<string, readonly AutomationEdge[]>
  /** For each node, how many connections lead to it. */
  waiting: ReadonlyMap<string, number>
}
/** Plans the way through a graph, beginning with the given connections. With `area`, other nodes are left out. */
export function planWalk(
  graph: Pick<AutomationGraph, 'edges' | 'nodes'>,
  first: readonly AutomationEdge[],
  area: ReadonlySet<string> | null,
): GraphWalk {
  const all = groupEdgesBySource(graph.edges) as ReadonlyMap<string, AutomationEdge[]>
  const starts = [...new Set(first.map(({ target }) => target))]
  const inside = new Set([...reachableFrom(starts, all)].filter(id => !area || area.has(id)))
  const back = findBackEdges(starts, all)
  const bySource = new Map<string, AutomationEdge[]>()
  const waiting = new Map<string, number>()
  const count = ({ target }: AutomationEdge) => waiting.set(target, (waiting.get(target) ?? 0) + 1)
  for (const id of inside) {
    const edges = (all.get(id) ?? []).filter(edge => inside.has(edge.target) && !back.has(edge))
    bySource.set(id, edges)
    edges.forEach(count)
  }
  const entered = first.filter(({ target }) => inside.has(target))
  entered.forEach(count)
  const nodes = new Map(graph.nodes.filter(({ id }) => inside.has(id)).map(node => [node.id, node]))
  return { first: entered, nodes, bySource, waiting }
}

/**
 * Runs the nodes of a graph. A node waits until the run has either come by each of its incoming connections, or can't any more.
 * The node then runs if the run has come by at least one of them.
 */
export async function runWalk(
  { bySource, first, nodes, waiting }: GraphWalk,
  /** Runs a node. `from` has the ids of the nodes that led to it. */
  run: (node: AutomationNode, from: readonly string[]) => Promise<WayOut>,
  /** Called as soon as a node fails. Nodes in parallel branches continue, because stopping them midway could do more harm. */
  onFailure?: (error: Error) => void,
): Promise<void> {
  const left = new Map(waiting)
  const cameFrom = new Map<string, string[]>()
  const pending: Promise<void>[] = []
  const failures: unknown[] = []
  async function enter(id: string): Promise<void> {
    const from = cameFrom.get(id)
    const way = from && (await run(nodes.get(id)!, from))
    for (const edge of bySource.get(id)!) settle(edge, edge.sourceHandle === way)
  }
  /** Notes whether the run follows a connection. */
  function settle({ source, target }: AutomationEdge, fires: boolean): void {
    if (fires) cameFrom.set(target, [...(cameFrom.get(target) ?? []), source])
    const count = left.get(target)! - 1
    left.set(target, count)
    if (count > 0) return
    const entered = enter(target).catch((error: unknown) => {
      onFailure?.(error as Error)
      failures.push(error)
    })
    pending.push(entered)
  }
  for (const edge of first) settle(edge, true)
  // The list grows during this loop, because nodes that end start others.
  for (let next = 0; next < pending.length; next++) await pending[next]
  if (failures.length) throw failures[0]
}
