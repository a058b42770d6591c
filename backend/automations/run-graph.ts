import type { AutomationEdge, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { groupEdgesBySource, reachableFrom } from '@shared/automations/graph.ts'

/** By which way a node was left; null for its only one, undefined for none. */
export type WayOut = string | null | undefined

/** The edges that lead back to where a walk came from: a graph is walked once, whatever circles it has. */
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

/**
 * Runs what follows the given edges. A node runs once, after every edge into it has either fired or can't fire any more,
 * and only if one has.
 */
export async function runGraph(
  graph: Pick<AutomationGraph, 'edges' | 'nodes'>,
  first: readonly AutomationEdge[],
  /** Nodes outside aren't entered. */
  area: ReadonlySet<string> | null,
  run: (node: AutomationNode) => Promise<WayOut>,
  /** Called at the first failure; what runs beside it is still waited for. */
  onFailure?: () => void,
): Promise<void> {
  const nodes = new Map(graph.nodes.map(node => [node.id, node]))
  const bySource = groupEdgesBySource(graph.edges) as ReadonlyMap<string, AutomationEdge[]>
  const starts = [...new Set(first.map(({ target }) => target))]
  const inside = new Set([...reachableFrom(starts, bySource)].filter(id => !area || area.has(id)))
  const back = findBackEdges(starts, bySource)
  const waiting = new Map<string, number>()
  const isCounted = (edge: AutomationEdge) => inside.has(edge.target) && !back.has(edge)
  for (const id of inside)
    for (const edge of bySource.get(id) ?? [])
      if (isCounted(edge)) waiting.set(edge.target, (waiting.get(edge.target) ?? 0) + 1)
  for (const edge of first)
    if (inside.has(edge.target)) waiting.set(edge.target, (waiting.get(edge.target) ?? 0) + 1)

  const hasFired = new Set<string>()
  const pending: Promise<void>[] = []
  const failures: unknown[] = []
  async function enter(id: string): Promise<void> {
    const node = nodes.get(id)!
    const way = hasFired.has(id) ? await run(node) : undefined
    for (const edge of bySource.get(id) ?? []) if (isCounted(edge)) settle(edge, edge.sourceHandle === way)
  }
  /** An edge fires, or it never will. */
  function settle(edge: AutomationEdge, fires: boolean): void {
    if (!inside.has(edge.target)) return
    if (fires) hasFired.add(edge.target)
    const left = waiting.get(edge.target)! - 1
    waiting.set(edge.target, left)
    if (left > 0) return
    const entered = enter(edge.target).catch((error: unknown) => {
      if (!failures.length) onFailure?.()
      failures.push(error)
    })
    pending.push(entered)
  }
  for (const edge of first) settle(edge, true)
  // Each of them may bring further ones.
  for (let next = 0; next < pending.length; next++) await pending[next]
  if (failures.length) throw failures[0]
}
