/*
 * Holds the state for reordering the panel tabs by dragging. The start remembers the dragged
 * panel, each move over a tab updates the drop indicator, and the drop passes both to `reorder`.
 * Any end of the drag must call `clearPanelDrag`, or the old panel stays remembered.
 */
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import { type Ref, ref, shallowRef } from 'vue'
import { type DropPosition, horizontalDropPosition } from '@/model/app/lists.ts'
import { EXPLORER_PANEL_DRAG } from '@/model/explorer/explorer-trees.ts'

export function usePanelTabDrag(
  reorder: (dragged: ExplorerTreeId, target: ExplorerTreeId, placement: DropPosition) => void,
): {
  dropIndicator: Ref<{ panel: ExplorerTreeId; placement: DropPosition } | null>
  handlePanelDragStart: (panel: ExplorerTreeId, event: DragEvent) => void
  handlePanelDragOver: (panel: ExplorerTreeId, event: DragEvent) => void
  handlePanelDrop: (event: DragEvent) => void
  clearPanelDrag: () => void
} {
  // Kept here because the browser doesn't reveal the data of a drag before the drop.
  const dragged = ref<ExplorerTreeId | null>(null)
  const dropIndicator = shallowRef<{ panel: ExplorerTreeId; placement: DropPosition } | null>(null)
  function clearPanelDrag(): void {
    dragged.value = null
    dropIndicator.value = null
  }
  return {
    dropIndicator,
    clearPanelDrag,
    handlePanelDragStart(panel, event) {
      event.dataTransfer?.setData(EXPLORER_PANEL_DRAG, panel)
      if (event.dataTransfer) event.dataTransfer.effectAllowed = 'move'
      dragged.value = panel
    },
    handlePanelDragOver(panel, event) {
      if (!dragged.value) return
      // Without this call the browser refuses the drop. Foreign drags returned above and stay
      // refused.
      event.preventDefault()
      dropIndicator.value =
        panel === dragged.value
          ? null
          : { panel, placement: horizontalDropPosition(event, event.currentTarget) }
    },
    handlePanelDrop(event) {
      // Both values are read before they are cleared. A drop on the dragged tab itself has no
      // indicator and changes nothing.
      const [from, to] = [dragged.value, dropIndicator.value]
      clearPanelDrag()
      if (!from || !to) return
      event.preventDefault()
      reorder(from, to.panel, to.placement)
    },
  }
}
