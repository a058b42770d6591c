import type { Automation } from '@shared/automations/records.ts'
import { useEventListener } from '@vueuse/core'
import {
  type AutomationPaneHandle,
  useAutomationPaneHandles,
} from '@/commands/shortcuts/automation-handles.ts'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { usePaneExtraShortcutScopes } from '@/commands/shortcuts/registries.ts'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'
import type { PaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { selectedOrSoleManualTrigger } from '@/model/automations/automation-menu.ts'
import type { CanvasPoint } from '@/model/automations/canvas-menu.ts'
import type { AutomationGraphEditor } from './useAutomationGraphEditor.ts'
import { useAutomationNodeClipboard } from './useAutomationNodeClipboard.ts'

interface Canvas {
  fitView: () => boolean
  zoomIn: () => boolean
  zoomOut: () => boolean
  viewportCenter: () => CanvasPoint | null
}

/** Shortcuts of a pane with an automation. In text fields, keys that edit text keep their usual function. */
export function useAutomationPaneShortcuts(options: {
  scope: PaneScope
  editor: AutomationGraphEditor
  automation: () => Automation | null
  canvas: () => Canvas | null
  fireTrigger: (nodeId: string) => unknown
  setEnabled: (enabled: boolean) => unknown
  openAddNodePalette: () => void
  askAssistant: () => void
  openDebugRuns: () => boolean
  openDetails: () => boolean
  openDiagnostics: () => boolean
  showGraph: () => void
}): void {
  const { automation, canvas, editor, scope } = options
  const { copied, copyNode } = useAutomationNodeClipboard()
  const did = (act: () => unknown) => () => {
    act()
    return true
  }
  const onSelected = (act: (id: string) => unknown) => () => {
    const id = editor.selectedNode.value?.id
    return id !== undefined && act(id) !== false
  }
  const onEditable = (act: () => boolean) => () => !editor.readOnly() && act()
  /** Shows the graph after an edit. A run may have been shown, which the edit doesn't change. */
  const seen = did(options.showGraph)
  const verbs: AutomationPaneHandle = {
    fireTrigger() {
      const id = selectedOrSoleManualTrigger(editor.draftGraph.value, editor.selectedNodeId.value)
      if (!id || !automation()?.enabled) return false
      options.fireTrigger(id)
      return true
    },
    addNode: onEditable(did(options.openAddNodePalette)),
    duplicateNode: onEditable(onSelected(editor.duplicateNode)),
    copyNode: onSelected(() => {
      // If text is selected, the shortcut copies that text as usual.
      if (getSelection()?.toString()) return false
      return copyNode(editor.selectedNode.value!)
    }),
    pasteNode: onEditable(() => {
      const { value: node } = copied
      if (!node) return false
      const original = editor.draftGraph.value.nodes.find(({ id }) => id === node.id)
      const beside = ({ x, y }: CanvasPoint) => ({ x: x + 40, y: y + 40 })
      const place = original ? beside(original.position) : canvas()?.viewportCenter()
      editor.pasteNode(node, place ?? beside(node.position))
      return true
    }),
    disconnectNode: onEditable(
      onSelected(id => {
        if (!editor.isConnected(id)) return false
        editor.disconnectNode(id)
        return seen()
      }),
    ),
    tidyGraph: onEditable(() => {
      if (!editor.draftGraph.value.nodes.length) return false
      editor.tidyGraph()
      return true
    }),
    fitView: () => canvas()?.fitView() ?? false,
    zoomIn: () => canvas()?.zoomIn() ?? false,
    zoomOut: () => canvas()?.zoomOut() ?? false,
    toggleEnabled() {
      const shown = automation()
      if (shown) options.setEnabled(!shown.enabled)
      return shown !== null
    },
    openDebugRuns: options.openDebugRuns,
    rename: options.openDetails,
    openDiagnostics: options.openDiagnostics,
  }
  const guarded = Object.entries(verbs).map(([name, act]: [string, () => boolean]) => [
    name,
    () => !isEditableElement(document.activeElement) && act(),
  ])
  useAutomationPaneHandles().register(scope.paneId, Object.fromEntries(guarded) as AutomationPaneHandle)
  usePaneExtraShortcutScopes().register(scope.paneId, ['automationPane'])

  function undo(): void {
    if (editor.canUndo.value) options.showGraph()
    editor.performUndo()
  }
  function redo(): void {
    if (editor.canRedo.value) options.showGraph()
    editor.performRedo()
  }

  /**
   * Whether the last click was on the graph. If the pane was only opened from a list, the Delete key isn't meant for the graph
   * yet.
   */
  let isAtGraph = false
  const isOnCanvas = (place: EventTarget | null) =>
    place instanceof Element && place.closest('.automation-canvas') !== null
  useEventListener(window, 'pointerdown', ({ target }) => (isAtGraph = isOnCanvas(target)), {
    capture: true,
    passive: true,
  })
  /**
   * Deletes what is selected, if the focus is on the graph. Elsewhere the key may be meant for a text field that the person has
   * just missed.
   */
  function deleteSelected(): boolean {
    const focused = document.activeElement
    const isNowhere = isPageLevelTarget(focused) || focused!.matches('[data-shortcut-pane]')
    if (!isOnCanvas(focused) && !(isNowhere && isAtGraph)) return false
    return editor.deleteSelected() && seen()
  }
  const whileWriting = {
    openAutomationAddNodePalette: did(options.openAddNodePalette),
    modifyAutomationGraphWithAi: onEditable(did(options.askAssistant)),
  }
  const handleKeydown = useLocalShortcuts('automationPane', {
    undoAutomationGraph: did(undo),
    redoAutomationGraph: did(redo),
    redoAutomationGraphAlt: did(redo),
    deleteAutomationNode: deleteSelected,
    deleteAutomationNodeAlt: deleteSelected,
    ...whileWriting,
  })
  const handleKeyInField = useLocalShortcuts('automationPane', whileWriting)
  hearSpareKeys(event => {
    const { target } = event
    if (!scope.active) return
    const pane = target instanceof Element ? target.closest<HTMLElement>('[data-shortcut-pane]') : null
    const isHere = pane?.dataset.paneId === scope.paneId
    if (isEditableElement(target)) {
      if (isHere) handleKeyInField(event)
    } else if (isHere || isPageLevelTarget(target)) handleKeydown(event)
  })
}
