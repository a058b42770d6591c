/*
 * Calculates positions on a grid, for one new node or for a whole graph. Tidying first gives each
 * node a column by its longest path from a start, then finds the connected parts, and finally
 * stacks these parts. The input graph isn't changed; tidying returns a copy with new positions.
 */
import { isTriggerNode } from '@shared/automations/graph.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { AutomationGraph, AutomationNode } from '@shared/automations/records.ts'

const LEFT = 80
const TOP = 120
/**
 * Both distances exceed the size of a node, which leaves gaps of 64 and 80 between neighbors.
 */
const COLUMN = 240
const ROW = 140
const NODE = { width: 176, height: 60 }

/** Position for a new node if none was chosen. */
export function nextFreeSlot(
  { nodes }: AutomationGraph,
  type?: AutomationNodeType,
): AutomationNode['position'] {
  // Two nodes overlap only if they are too close in both directions.
  const isTaken = ({ x, y }: AutomationNode['position']) =>
    nodes.some(
      ({ position }) => Math.abs(position.x - x) < NODE.width && Math.abs(position.y - y) < NODE.height,
    )
  const [first] = nodes.toSorted((a, b) => a.position.x - b.position.x)
  // A new trigger is placed left of the first step, and below other triggers.
  if (first && type && isTriggerNode({ type })) {
    const { x, y } = first.position
    // If the leftmost node is a trigger, its column is reused; otherwise the new one starts a
    // column further left.
    const place = { x: isTriggerNode(first) ? x : x - COLUMN, y }
    while (isTaken(place)) place.y += ROW
    return place
  }
  // Three columns are filled row by row, starting at the number of nodes. With four nodes, slot 4
  // is column 1 of row 1, at 320, 260.
  for (let slot = nodes.length; ; slot++) {
    const place = { x: LEFT + (slot % 3) * COLUMN, y: TOP + Math.floor(slot / 3) * ROW }
    if (!isTaken(place)) return place
  }
}

function groupBy<T, K>(items: readonly T[], keyOf: (item: T) => K): Map<K, T[]> {
  const groups = new Map<K, T[]>()
  for (const item of items) groups.set(keyOf(item), [...(groups.get(keyOf(item)) ?? []), item])
  return groups
}

/** Places each node to the right of its predecessors, and unconnected parts below each other. */
export function tidyAutomationGraph(graph: AutomationGraph): AutomationGraph {
  const { nodes } = graph
  const layer = new Map(nodes.map(({ id }) => [id, 0]))
  // Edges to absent nodes are dropped, which is why the lookups below can't miss.
  const edges = graph.edges.filter(({ source, target }) => layer.has(source) && layer.has(target))
  // The number of passes is limited, because a cycle would never settle.
  for (let pass = 0, changed = true; changed && pass < nodes.length; pass++) {
    changed = false
    for (const { source, target } of edges) {
      // Columns only grow: with `a>b`, `b>c` and `a>c`, `c` ends in column 2, not 1.
      const wanted = layer.get(source)! + 1
      if (layer.get(target)! >= wanted) continue
      layer.set(target, wanted)
      changed = true
    }
  }
  // Finds connected parts by merging: a node that is its own parent represents its part. Edge
  // direction doesn't matter here.
  const parent = new Map(nodes.map(({ id }) => [id, id]))
  const rootOf = (id: string): string => {
    let root = id
    while (parent.get(root) !== root) root = parent.get(root)!
    // Shortens the way for later lookups.
    parent.set(id, root)
    return root
  }
  for (const { source, target } of edges) parent.set(rootOf(source), rootOf(target))

  const places = new Map<string, { x: number; y: number }>()
  let offset = 0
  for (const part of groupBy(nodes, ({ id }) => rootOf(id)).values()) {
    const layers = groupBy(part, ({ id }) => layer.get(id)!)
    for (const [column, members] of layers) {
      // Keeps the vertical order that the nodes had; ids break ties, so the result is repeatable.
      const sorted = members.toSorted((a, b) => a.position.y - b.position.y || (a.id < b.id ? -1 : 1))
      for (const [row, { id }] of sorted.entries())
        places.set(id, { x: LEFT + column * COLUMN, y: TOP + (offset + row) * ROW })
    }
    // The next part starts below the tallest column of this one, after an empty row.
    offset += Math.max(...[...layers.values()].map(({ length }) => length)) + 1
  }
  return { ...graph, nodes: nodes.map(node => ({ ...node, position: places.get(node.id)! })) }
}
