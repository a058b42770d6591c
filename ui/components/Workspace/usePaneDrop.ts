import type { DropZone } from '@shared/workspace/layout-types.ts'
import { type Ref, ref, watch } from 'vue'
import { dropZoneAt, workspaceDrag } from '@/store/workspace/pane-drag.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { PaneScope } from './pane-scope.ts'

export interface PaneDrop {
  /** Where what is dragged over the pane would go. */
  zone: Ref<DropZone | null>
  dragenter: (event: DragEvent) => void
  dragover: (event: DragEvent) => void
  dragleave: (event: DragEvent) => void
  drop: (event: DragEvent) => void
}

/** Lets panes and things from the explorer be dropped on a pane. */
export function usePaneDrop(scope: PaneScope, element: Readonly<Ref<HTMLElement | null>>): PaneDrop {
  const store = useVelmora()
  const zone = ref<DropZone | null>(null)
  watch(workspaceDrag, drag => !drag && (zone.value = null))

  function accepted() {
    const drag = workspaceDrag.value
    if (drag?.kind === 'binding') return drag
    if (drag?.kind !== 'pane' || drag.paneId === scope.stack?.id) return null
    // Dropped on itself, a pane only leaves its stack.
    return drag.paneId !== scope.paneId || scope.stack ? drag : null
  }
  function mark(event: DragEvent): void {
    const drag = accepted()
    if (!drag || !element.value) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = drag.kind === 'binding' ? 'copy' : 'move'
    // An empty pane takes its content also in a stack, where panes only go beside it.
    const isFilled = !scope.pane.binding && (drag.kind === 'binding' || !scope.stack)
    const place = isFilled ? 'empty' : scope.stack ? 'stack' : 'pane'
    zone.value = dropZoneAt(event, element.value.getBoundingClientRect(), place)
  }
  return {
    zone,
    // The move that leads onto another element is told only by this.
    dragenter: mark,
    dragover: mark,
    dragleave(event) {
      if (!element.value?.contains(event.relatedTarget as Node | null)) zone.value = null
    },
    drop(event) {
      const drag = accepted()
      const target = zone.value
      zone.value = null
      if (!drag || !target) return
      event.preventDefault()
      const { tabId, paneId } = scope
      if (drag.kind === 'binding') store.dropScriptOnTab(tabId, paneId, target, drag.binding)
      else if (drag.tabId === tabId) store.movePaneOnTab(tabId, drag.paneId, paneId, target)
      else store.movePaneToTab(drag.tabId, drag.paneId, tabId, { targetPaneId: paneId, zone: target })
    },
  }
}
