import { createPrefixedId } from '@shared/ids.ts'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { normalizeAutomationGraph } from '@shared/automations/normalize.ts'
import type { AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { computed, onScopeDispose, ref, shallowRef, toRaw } from 'vue'
import type { CanvasPoint } from '@/model/automations/canvas-menu.ts'
import { nextFreeSlot, tidyAutomationGraph } from '@/model/automations/tidy-graph.ts'
import { sameList } from '@/model/app/lists.ts'

const QUIET_MS = 500
const MAX_UNDO = 100
const EMPTY: AutomationGraph = { nodes: [], edges: [], viewport: null }

export interface ConnectionDrop {
  source: string
  sourceHandle: string | null
  /** Position in the window at which the connection was dropped. */
  anchorPoint: CanvasPoint
  /** The same position within the graph. */
  position: CanvasPoint
}
export type AutomationGraphEditor = ReturnType<typeof useAutomationGraphEditor>

const byId = (a: { id: string }, b: { id: string }) => (a.id < b.id ? -1 : 1)
/** The positions of the nodes and their connections, without the nodes' settings. For checking whether they have changed. */
const structureOf = ({ edges, nodes }: AutomationGraph) =>
  JSON.stringify([
    nodes.toSorted(byId).map(({ id, position, type }) => [id, type, position]),
    edges.toSorted(byId).map(({ id, source, target }) => [id, source, target]),
  ])
/** Keeps unchanged items as the same objects, so that they aren't rendered again. */
function reuse<T extends { id: string }>(before: T[], next: T[]): T[] {
  const known = new Map(before.map(item => [item.id, item]))
  const items = next.map(item => {
    const old = known.get(item.id)
    return old && JSON.stringify(old) === JSON.stringify(item) ? old : item
  })
  return sameList(before, items) ? before : items
}
function takeOver(before: AutomationGraph, next: AutomationGraph): AutomationGraph {
  return { ...next, nodes: reuse(before.nodes, next.nodes), edges: reuse(before.edges, next.edges) }
}
const isSameContent = (one: AutomationGraph, other: AutomationGraph) =>
  one.nodes === other.nodes && one.edges === other.edges

/** The edited graph of a pane, with undo and redo. Graphs are replaced, never mutated. */
export function useAutomationGraphEditor({
  persist,
  readOnly = () => false,
  whenTidied = () => {},
}: {
  persist: (graph: AutomationGraph) => void
  /** Called after the nodes were arranged automatically, as the view may have to follow. */
  whenTidied?: () => void
  readOnly?: () => boolean
}) {
  const draftGraph = shallowRef<AutomationGraph>(EMPTY)
  const selectedNodeId = ref<string | null>(null)
  const selectedEdgeId = ref<string | null>(null)
  let current = EMPTY
  const undoList = shallowRef<AutomationGraph[]>([])
  const redoList = shallowRef<AutomationGraph[]>([])

  /** Kind of the edits that aren't an undo step yet. Edits of the same kind without a pause between them form one step. */
  const waiting = ref<'content' | 'nudge' | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  function record(): void {
    clearTimeout(timer)
    waiting.value = null
    undoList.value = [current, ...undoList.value].slice(0, MAX_UNDO)
    redoList.value = []
    current = draftGraph.value
  }
  function recordSoon(kind: 'content' | 'nudge'): void {
    waiting.value = kind
    clearTimeout(timer)
    timer = setTimeout(record, QUIET_MS)
  }
  onScopeDispose(() => clearTimeout(timer))

  function updateGraph(graph: AutomationGraph, { nudge = false } = {}): void {
    if (readOnly()) return
    if (!nudge && waiting.value === 'nudge') record()
    const before = draftGraph.value
    const next = takeOver(before, normalizeAutomationGraph(graph))
    const isSame = isSameContent(before, next)
    // When the canvas gets a new position or zoom, it reports it back. Nothing has changed then.
    if (isSame && JSON.stringify(next.viewport) === JSON.stringify(before.viewport)) return
    draftGraph.value = next
    persist(next)
    if (isSame) return
    if (structureOf(next) === structureOf(before)) recordSoon(waiting.value ?? 'content')
    else if (nudge) recordSoon('nudge')
    else record()
  }
  function step(from: typeof undoList, to: typeof undoList): void {
    if (waiting.value) record()
    const [next, ...rest] = from.value
    if (!next) return
    to.value = [current, ...to.value]
    from.value = rest
    const changed = next.nodes.find(node => !draftGraph.value.nodes.includes(node))
    // Undo and redo don't change the position and zoom of the graph.
    current = { ...next, viewport: draftGraph.value.viewport }
    draftGraph.value = current
    if (changed) selectNode(changed.id)
    else if (!next.nodes.some(({ id }) => id === selectedNodeId.value)) selectedNodeId.value = null
    if (!next.edges.some(({ id }) => id === selectedEdgeId.value)) selectedEdgeId.value = null
    persist(current)
  }

  function selectNode(id: string | null): void {
    selectedNodeId.value = id
    selectedEdgeId.value = null
  }
  function selectEdge(id: string | null): void {
    selectedEdgeId.value = id
    selectedNodeId.value = null
  }
  const findNode = (id: string | null) => draftGraph.value.nodes.find(node => node.id === id) ?? null
  function insertNode(
    node: AutomationNode,
    from: Pick<ConnectionDrop, 'source' | 'sourceHandle'> | null = null,
  ): void {
    if (readOnly()) return
    const { edges, nodes } = draftGraph.value
    const edge = from &&
      findNode(from.source) && {
        id: createPrefixedId('edge'),
        source: from.source,
        sourceHandle: from.sourceHandle,
        target: node.id,
      }
    selectNode(node.id)
    updateGraph({ ...draftGraph.value, nodes: [...nodes, node], edges: edge ? [...edges, edge] : edges })
  }
  const copyOf = (node: AutomationNode, position: CanvasPoint): AutomationNode => ({
    ...(JSON.parse(JSON.stringify(node)) as AutomationNode),
    id: createPrefixedId('node'),
    position,
  })
  function deleteNode(id: string): void {
    if (readOnly()) return
    selectedNodeId.value = null
    const { edges, nodes } = draftGraph.value
    updateGraph({
      ...draftGraph.value,
      nodes: nodes.filter(node => node.id !== id),
      edges: edges.filter(({ source, target }) => source !== id && target !== id),
    })
  }
  function deleteEdge(id: string): void {
    if (readOnly()) return
    selectedEdgeId.value = null
    updateGraph({ ...draftGraph.value, edges: draftGraph.value.edges.filter(edge => edge.id !== id) })
  }

  return {
    readOnly,
    draftGraph,
    selectedNodeId,
    selectedEdgeId,
    selectedNode: computed(() => findNode(selectedNodeId.value)),
    canUndo: computed(() => undoList.value.length > 0 || waiting.value !== null),
    canRedo: computed(() => redoList.value.length > 0 && waiting.value === null),
    /** Shows another graph, without an undo history, and selects its first node. */
    loadGraph(graph: AutomationGraph | null): void {
      clearTimeout(timer)
      waiting.value = null
      draftGraph.value = current = toRaw(graph) ?? EMPTY
      undoList.value = redoList.value = []
      selectNode(current.nodes[0]?.id ?? null)
    },
    /** Takes over changes that were made elsewhere. Together they form one undo step. */
    acceptGraph(graph: AutomationGraph): void {
      const next = takeOver(draftGraph.value, toRaw(graph))
      if (isSameContent(next, draftGraph.value)) return
      if (waiting.value) record()
      draftGraph.value = { ...next, viewport: draftGraph.value.viewport }
      if (!findNode(selectedNodeId.value)) selectedNodeId.value = null
      if (!graph.edges.some(({ id }) => id === selectedEdgeId.value)) selectedEdgeId.value = null
      record()
    },
    updateGraph,
    performUndo: () => step(undoList, redoList),
    performRedo: () => step(redoList, undoList),
    selectNode,
    selectEdge,
    addNode(
      type: AutomationNodeType,
      position = nextFreeSlot(draftGraph.value, type),
      from: ConnectionDrop | null = null,
    ): void {
      insertNode(createAutomationNode(type, position), from)
    },
    duplicateNode: (id: string): void => {
      const node = findNode(id)
      if (node) insertNode(copyOf(node, { x: node.position.x + 40, y: node.position.y + 40 }))
    },
    pasteNode: (node: AutomationNode, position: CanvasPoint) => insertNode(copyOf(node, position)),
    isConnected: (id: string) =>
      draftGraph.value.edges.some(({ source, target }) => source === id || target === id),
    disconnectNode(id: string): void {
      const edges = draftGraph.value.edges.filter(({ source, target }) => source !== id && target !== id)
      updateGraph({ ...draftGraph.value, edges })
    },
    deleteNode,
    deleteEdge,
    deleteSelected: (): boolean => {
      if (readOnly()) return false
      if (selectedNodeId.value) deleteNode(selectedNodeId.value)
      else if (selectedEdgeId.value) deleteEdge(selectedEdgeId.value)
      else return false
      return true
    },
    updateNode(changed: AutomationNode): void {
      const nodes = draftGraph.value.nodes.map(node => (node.id === changed.id ? changed : node))
      updateGraph({ ...draftGraph.value, nodes })
    },
    tidyGraph() {
      updateGraph(tidyAutomationGraph(draftGraph.value))
      whenTidied()
    },
  }
}
