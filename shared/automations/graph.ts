// Walks over the graph of an automation, for whoever checks, draws or runs it.

export interface GraphNode {
  id: string
  type: string
  data: Readonly<Record<string, unknown>>
}
export interface GraphEdge {
  source: string
  target: string
  /** The output that it leaves by, where a node has several. */
  sourceHandle: string | null
}
export interface Graph<N extends GraphNode = GraphNode> {
  nodes: readonly N[]
  edges: readonly GraphEdge[]
}
export type EdgesBySource = ReadonlyMap<string, readonly GraphEdge[]>

export function isTriggerNode({ type }: Pick<GraphNode, 'type'>): boolean {
  return type.endsWith('Trigger')
}
export function isTaskWorkflowTrigger({ type }: Pick<GraphNode, 'type'>): boolean {
  return type === 'taskWorkflowTrigger'
}
/** Whether a node works on the task that its run is about: it could name another one, and doesn't. */
export function needsTaskContext({ type, data }: Pick<GraphNode, 'type' | 'data'>): boolean {
  return type === 'completeTaskStepAction' || (typeof data.taskId === 'string' && !data.taskId.trim())
}

export function groupEdgesBySource(edges: readonly GraphEdge[]): EdgesBySource {
  const groups = new Map<string, GraphEdge[]>()
  for (const edge of edges) {
    const group = groups.get(edge.source)
    if (group) group.push(edge)
    else groups.set(edge.source, [edge])
  }
  return groups
}
/** The given nodes and all that follow them. */
export function reachableFrom(starts: Iterable<string>, edges: EdgesBySource): Set<string> {
  const found = new Set(starts)
  // A set is walked in the order of adding, also over what is added meanwhile.
  for (const id of found) for (const { target } of edges.get(id) ?? []) found.add(target)
  return found
}
/** All that follows a node, without itself even where the way leads back. */
export function descendantsOf(id: string, edges: EdgesBySource): Set<string> {
  const found = reachableFrom([id], edges)
  found.delete(id)
  return found
}
/** The nodes that run once for each item of a loop. */
export function forEachBodyNodes({ edges }: Graph, forEachId: string): Set<string> {
  const starts = edges.filter(({ source, sourceHandle }) => source === forEachId && sourceHandle === 'each')
  const found = reachableFrom(
    starts.map(({ target }) => target),
    // A way back to the loop ends there: what follows "done" isn't part of it.
    groupEdgesBySource(edges.filter(({ source }) => source !== forEachId)),
  )
  found.delete(forEachId)
  return found
}
