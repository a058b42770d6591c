import type { LayoutStack } from '@shared/workspace/layout-types.ts'
import { shownPane } from '@shared/workspace/layout-tree.ts'
import { type Ref, ref, shallowRef, watch } from 'vue'
import { markDropEffect, workspaceDrag } from '@/store/workspace/panes/pane-drag.ts'
import { useVelmora } from '@/store/useVelmora.ts'

interface TabMark {
  paneId: string
  placement: 'before' | 'after'
}
export interface StackDrop {
  mark: Ref<TabMark | null>
  isAppending: Ref<boolean>
  overTab: (event: DragEvent, paneId: string) => void
  overStrip: (event: DragEvent) => void
  leave: (event: DragEvent) => void
  drop: (event: DragEvent, paneId: string | null) => void
}

export function usePaneStackTabDrop(target: () => { tabId: string; stack: LayoutStack }): StackDrop {
  const store = useVelmora()
  const mark = shallowRef<TabMark | null>(null)
  const isAppending = ref(false)
  function clear(): void {
    mark.value = null
    isAppending.value = false
  }
  watch(workspaceDrag, drag => !drag && clear())

  function accept(event: DragEvent) {
    const drag = workspaceDrag.value
    const isOther = drag?.kind === 'pane' && drag.paneId !== target().stack.id
    if (!isOther && drag?.kind !== 'binding') return null
    event.preventDefault()
    event.stopPropagation()
    markDropEffect(event, drag.kind)
    return drag
  }
  function movePane(drag: { tabId: string; paneId: string }, beforePaneId: string | null): void {
    const { tabId, stack } = target()
    if (drag.tabId !== tabId) {
      const place = { targetPaneId: stack.id, zone: 'header' as const }
      store.movePaneToTab(
        drag.tabId,
        drag.paneId,
        tabId,
        beforePaneId ? { ...place, beforeTabId: beforePaneId } : place,
      )
    } else store.reorderStackTab(tabId, drag.paneId, stack.id, beforePaneId)
  }

  return {
    mark,
    isAppending,
    overTab(event, paneId) {
      const drag = accept(event)
      if (drag?.kind !== 'pane') return drag ? void (isAppending.value = true) : undefined
      const { left, width } = (event.currentTarget as HTMLElement).getBoundingClientRect()
      const placement = event.clientX < left + width / 2 ? 'before' : 'after'
      isAppending.value = false
      mark.value = drag.paneId === paneId ? null : { paneId, placement }
    },
    overStrip(event) {
      if (!accept(event)) return
      mark.value = null
      isAppending.value = true
    },
    leave(event) {
      const strip = event.currentTarget as HTMLElement
      if (!strip.contains(event.relatedTarget as Node | null)) clear()
    },
    drop(event, paneId) {
      const drag = accept(event)
      const { tabId, stack } = target()
      const at = mark.value
      clear()
      if (drag?.kind === 'binding')
        store.dropScriptOnTab(tabId, shownPane(stack)!.id, 'header', drag.binding, drag.envId)
      if (drag?.kind !== 'pane' || drag.paneId === paneId) return
      const ids = stack.panes.map(({ id }) => id)
      const index = at ? ids.indexOf(at.paneId) + (at.placement === 'after' ? 1 : 0) : ids.length
      movePane(drag, ids[index] ?? null)
    },
  }
}
