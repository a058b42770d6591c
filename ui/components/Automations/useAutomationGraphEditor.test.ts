import { newAutomation } from '@shared/automations/new-automation.ts'
import type { AutomationGraph } from '@shared/automations/records.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useAutomationGraphEditor } from './useAutomationGraphEditor.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function edit() {
  const saved: AutomationGraph[] = []
  const editor = effectScope().run(() => useAutomationGraphEditor({ persist: graph => saved.push(graph) }))!
  editor.loadGraph(newAutomation('p').graph)
  const first = () => editor.draftGraph.value.nodes[0]!
  return {
    saved,
    editor,
    first,
    label: (text: string) => editor.updateNode({ ...first(), data: { ...first().data, label: text } }),
    nudge: (x: number) => {
      const nodes = editor.draftGraph.value.nodes.map((node, at) =>
        at ? node : { ...node, position: { ...node.position, x } },
      )
      editor.updateGraph({ ...editor.draftGraph.value, nodes }, { nudge: true })
    },
  }
}

test('quick moves by keyboard and typed letters are each one undo step', () => {
  const { editor, first, label, nudge } = edit()
  expect(editor.canUndo.value).toBe(false)
  for (const x of [85, 90, 95]) {
    nudge(x)
    vi.advanceTimersByTime(200)
  }
  expect(editor.canUndo.value).toBe(true)
  vi.advanceTimersByTime(500)
  for (const text of ['G', 'Go']) label(text)
  // Text that was just typed is a step of its own, even if it is undone at once.
  editor.performUndo()
  expect(first()).toMatchObject({ position: { x: 95 }, data: { label: 'Manual trigger' } })
  editor.performUndo()
  expect(first().position.x).toBe(80)
  expect(editor.canUndo.value).toBe(false)
  editor.performRedo()
  editor.performRedo()
  expect(first()).toMatchObject({ position: { x: 95 }, data: { label: 'Go' } })
})

test('a new node gets the dropped connection, unless its source was deleted meanwhile', () => {
  const { editor, first, saved } = edit()
  const drop = {
    source: first().id,
    sourceHandle: null,
    anchorPoint: { x: 0, y: 0 },
    position: { x: 5, y: 6 },
  }
  editor.addNode('branchAction', drop.position, drop)
  expect(saved.at(-1)!.edges.at(-1)).toMatchObject({
    source: drop.source,
    target: editor.selectedNodeId.value,
  })
  editor.deleteNode(drop.source)
  const { length } = editor.draftGraph.value.edges
  editor.addNode('branchAction', drop.position, drop)
  expect(editor.draftGraph.value.edges).toHaveLength(length)
  editor.updateGraph({ ...editor.draftGraph.value, viewport: { x: 1, y: 1, zoom: 1 } })
  editor.performUndo()
  expect(editor.draftGraph.value).toMatchObject({ viewport: { x: 1 }, nodes: { length: 2 } })
})
