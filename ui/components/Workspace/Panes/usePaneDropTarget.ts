import type { DropZone } from '@shared/workspace/layout-types.ts'
import { type Ref, ref, watch } from 'vue'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { useContextSinks } from '@/store/workspace/routing/context-sinks.ts'
import {
  carriesPaneContext,
  endPaneContextDrag,
  isPaneContextDragActive,
  paneContextFromDrag,
} from '@/store/workspace/routing/pane-context-drag.ts'
import {
  dropZoneAt,
  containsDragSource,
  markDropEffect,
  PANE_HEADER_PX,
  pickDropEffect,
  workspaceDrag,
} from '@/store/workspace/panes/pane-drag.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface PaneDropPlace {
  tabId: string
  paneId: string
  stackId: string | null
  isEmpty: boolean
}
export interface PaneDropTarget {
  zone: Ref<DropZone | null>
  dragenter: (event: DragEvent) => void
  dragover: (event: DragEvent) => void
  dragleave: (event: DragEvent) => void
  drop: (event: DragEvent) => void
}

/** Lets panes, threads, scripts and the like be dropped on an element. `place` returns null if nothing can be dropped there. */
export function usePaneDropTarget(
  element: Readonly<Ref<HTMLElement | null>>,
  place: () => PaneDropPlace | null,
): PaneDropTarget {
  const store = useVelmora()
  const zone = ref<DropZone | null>(null)
  watch(
    () => workspaceDrag.value !== null || isPaneContextDragActive(),
    isDragging => !isDragging && (zone.value = null),
  )

  function acceptedContext(event: DragEvent) {
    const paneId = place()?.paneId
    const sink = paneId && carriesPaneContext(event) ? useContextSinks().get(paneId) : null
    const context = sink && paneContextFromDrag(event)
    const isFromHere = context?.origin.paneId === paneId
    return context && !isFromHere && (sink.canAccept?.(context) ?? true) ? { context, sink } : null
  }
  /** If a tab is dragged that contains a single pane or stack, treats this as dragging the pane or stack. */
  function readDrag() {
    const drag = workspaceDrag.value
    if (drag?.kind !== 'tab') return drag
    const { id, kind, root } = findTab(store.state, drag.tabId) ?? {}
    const isAlone = kind === 'workspace' && id !== store.state.activeTabId && root && root.kind !== 'split'
    return isAlone ? { kind: 'pane' as const, tabId: drag.tabId, paneId: root.id } : null
  }
  function accepted({ clientY }: DragEvent) {
    const drag = readDrag()
    const target = place()
    if (!drag || !target || !element.value) return null
    if (drag.kind === 'binding') {
      // If a thread is dragged within the header of its own pane, it only changes its place among the tabs there.
      const isInHead = clientY - element.value.getBoundingClientRect().top < PANE_HEADER_PX
      if (drag.from?.paneId === target.paneId && isInHead) return null
      // A card that is dragged within its own board is moved there. It doesn't open in place of the board.
      return containsDragSource(element.value) ? null : { drag, target }
    }
    if (drag.kind !== 'pane' || drag.paneId === target.stackId) return null
    // A pane can be dropped on itself only if it is in a stack. It leaves the stack then.
    return drag.paneId !== target.paneId || target.stackId ? { drag, target } : null
  }
  function mark(event: DragEvent): void {
    if (acceptedContext(event)) {
      event.preventDefault()
      event.stopPropagation()
      event.dataTransfer!.dropEffect = pickDropEffect(event, 'copy')
      zone.value = 'center'
      return
    }
    const found = accepted(event)
    if (!found) {
      zone.value = null
      return
    }
    const { drag, target } = found
    event.preventDefault()
    // Stop the event, as the pane may be inside another drop target.
    event.stopPropagation()
    markDropEffect(event, drag.kind)
    // An empty pane is replaced by what is dropped on it. In a stack this doesn't apply to panes, which are placed beside it.
    const isFilled = target.isEmpty && (drag.kind === 'binding' || !target.stackId)
    const kind = isFilled ? 'empty' : target.stackId ? 'stack' : 'pane'
    zone.value = dropZoneAt(event, element.value!.getBoundingClientRect(), kind)
  }
  return {
    zone,
    // Handle `dragenter` as well: when the pointer comes from another element, there is no `dragover` at first.
    dragenter: mark,
    dragover: mark,
    dragleave(event) {
      if (!element.value?.contains(event.relatedTarget as Node | null)) zone.value = null
    },
    drop(event) {
      const text = acceptedContext(event)
      if (text) {
        event.preventDefault()
        event.stopPropagation()
        endPaneContextDrag()
        zone.value = null
        store.focusPane(text.sink.tabId, text.sink.paneId)
        void text.sink.accept(text.context)
        return
      }
      const found = accepted(event)
      const at = zone.value
      zone.value = null
      if (!found || !at) return
      event.preventDefault()
      event.stopPropagation()
      const { drag, target } = found
      const { tabId, paneId, stackId } = target
      if (drag.kind === 'binding') return store.dropScriptOnTab(tabId, paneId, at, drag.binding, drag.envId)
      // Place the pane beside the whole stack, so that a pane can be dragged out of its own stack.
      const targetPaneId = stackId ?? paneId
      if (drag.tabId === tabId) store.movePaneOnTab(tabId, drag.paneId, targetPaneId, at)
      else store.movePaneToTab(drag.tabId, drag.paneId, tabId, { targetPaneId, zone: at })
    },
  }
}
