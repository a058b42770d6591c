import { createPrefixedId } from '@shared/automations/ids.ts'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { normalizeAutomationGraph } from '@shared/automations/normalize.ts'
import type { Automation, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { nextFreeSlot, tidyAutomationGraph } from '@/model/automations/tidy-graph.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const SAVE_MS = 300
const TYPING_MS = 500
const MAX_UNDO = 100
const EMPTY: AutomationGraph = { nodes: [], edges: [], viewport: null }

/** A new connection that was let go over empty canvas. */
export interface OpenConnection {
  source: string
  sourceHandle: string | null
}
export type AutomationEditor = ReturnType<typeof useAutomationEditor>

/** The graph of a pane as it is edited: kept shortly after each change, with steps back and forth. */
export function useAutomationEditor(automation: () => Automation | null) {
  const store = useVelmora()
  const graph = shallowRef<AutomationGraph>(EMPTY)
  const selectedId = ref<string | null>(null)
  const undoList = shallowRef<AutomationGraph[]>([])
  const redoList = shallowRef<AutomationGraph[]>([])
  /** What isn't kept yet, and for which automation. */
  let unsaved: { id: string; graph: AutomationGraph } | null = null
  let saveTimer: ReturnType<typeof setTimeout> | undefined
  let typedAt = 0

  async function save(): Promise<void> {
    clearTimeout(saveTimer)
    const sent = unsaved
    if (!sent) return
    try {
      await store.updateAutomationGraph(sent.id, sent.graph)
      if (unsaved === sent) unsaved = null
    } catch (error) {
      store.state.error = toErrorMessage(error)
    }
  }
  function show(next: AutomationGraph): void {
    graph.value = next
    const { id } = automation()!
    unsaved = { id, graph: next }
    clearTimeout(saveTimer)
    saveTimer = setTimeout(() => void save(), SAVE_MS)
  }
  watch(
    () => automation()?.id,
    () => {
      void save()
      graph.value = automation()?.graph ?? EMPTY
      undoList.value = redoList.value = []
      selectedId.value = graph.value.nodes[0]?.id ?? null
    },
    { immediate: true },
  )
  // Changed elsewhere, in another pane or by an agent.
  watch(
    () => automation()?.graph,
    stored => {
      if (stored && !unsaved) graph.value = stored
    },
  )
  onScopeDispose(() => void save())

  /** Quick changes of one text are one step back. */
  function change(next: AutomationGraph, isTyping = false): void {
    const now = Date.now()
    if (!isTyping || now - typedAt > TYPING_MS) {
      undoList.value = [graph.value, ...undoList.value].slice(0, MAX_UNDO)
      redoList.value = []
    }
    typedAt = isTyping ? now : 0
    show(normalizeAutomationGraph(next))
  }
  function step(from: typeof undoList, to: typeof undoList): void {
    const [next, ...rest] = from.value
    if (!next) return
    to.value = [graph.value, ...to.value]
    from.value = rest
    typedAt = 0
    show(next)
  }
  function insert(node: AutomationNode, from: OpenConnection | null = null): void {
    const { edges, nodes } = graph.value
    const edge = from && { id: createPrefixedId('edge'), ...from, target: node.id }
    selectedId.value = node.id
    change({ ...graph.value, nodes: [...nodes, node], edges: edge ? [...edges, edge] : edges })
  }

  return {
    save,
    graph,
    selectedId,
    selectedNode: computed(() => graph.value.nodes.find(({ id }) => id === selectedId.value) ?? null),
    canUndo: computed(() => undoList.value.length > 0),
    canRedo: computed(() => redoList.value.length > 0),
    undo: () => step(undoList, redoList),
    redo: () => step(redoList, undoList),
    tidy: () => change(tidyAutomationGraph(graph.value)),
    addNode(
      type: AutomationNodeType,
      position = nextFreeSlot(graph.value),
      from: OpenConnection | null = null,
    ) {
      insert(createAutomationNode(type, position), from)
    },
    duplicate(id: string): void {
      const node = graph.value.nodes.find(known => known.id === id)
      if (!node) return
      const { x, y } = node.position
      insert({ ...structuredClone(node), id: createPrefixedId('node'), position: { x: x + 40, y: y + 40 } })
    },
    connect(source: string, sourceHandle: string | null, target: string): void {
      const edge = { id: createPrefixedId('edge'), source, sourceHandle, target }
      change({ ...graph.value, edges: [...graph.value.edges, edge] })
    },
    move(places: ReadonlyMap<string, { x: number; y: number }>): void {
      const nodes = graph.value.nodes.map(node => ({
        ...node,
        position: places.get(node.id) ?? node.position,
      }))
      change({ ...graph.value, nodes })
    },
    updateData(id: string, data: AutomationNode['data']): void {
      const nodes = graph.value.nodes.map(node => (node.id === id ? { ...node, data } : node))
      change({ ...graph.value, nodes }, true)
    },
    look(viewport: NonNullable<AutomationGraph['viewport']>): void {
      show({ ...graph.value, viewport })
    },
    /** A node with its connections, or one connection. */
    remove(id: string): void {
      const { edges, nodes } = graph.value
      if (selectedId.value === id) selectedId.value = null
      change({
        ...graph.value,
        nodes: nodes.filter(node => node.id !== id),
        edges: edges.filter(edge => ![edge.id, edge.source, edge.target].includes(id)),
      })
    },
  }
}
