// Functions that walk through the graph of an automation.

export interface GraphNode {
  id: string
  type: string
  data: Readonly<Record<string, unknown>>
}
export interface GraphEdge {
  source: string
  target: string
  /** The output of the source node, if it has several. */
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
/** Whether a node works on the task of its run, because it names no other. */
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
/** The given nodes and all nodes after them. */
export function reachableFrom(starts: Iterable<string>, edges: EdgesBySource): Set<string> {
  const found = new Set(starts)
  // Iterating over a set includes entries that are added meanwhile.
  for (const id of found) for (const { target } of edges.get(id) ?? []) found.add(target)
  return found
}
/** All nodes after this one. The node itself is left out, even if it is part of a cycle. */
export function descendantsOf(id: string, edges: EdgesBySource): Set<string> {
  const found = reachableFrom([id], edges)
  found.delete(id)
  return found
}
/** The nodes that run for each item of a loop. */
export function forEachBodyNodes({ edges }: Graph, forEachId: string): Set<string> {
  const starts = edges.filter(({ source, sourceHandle }) => source === forEachId && sourceHandle === 'each')
  const found = reachableFrom(
    starts.map(({ target }) => target),
    // Doesn't continue through the loop node itself, because the nodes after "done" aren't part of the body.
    groupEdgesBySource(edges.filter(({ source }) => source !== forEachId)),
  )
  found.delete(forEachId)
  return found
}
