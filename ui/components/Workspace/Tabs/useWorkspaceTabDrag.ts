import { useEventListener } from '@vueuse/core'
import { type Ref, ref, watch } from 'vue'
import {
  insertionIndexAt,
  insertionOffset,
  insertionTarget,
  isSamePlace,
  tabHitAt,
  type TabSpan,
} from '@/model/workspace/tabs/tab-strip-geometry.ts'
import type { TabPosition } from '@/store/workspace/tabs/tab-operations.ts'
import { markDropEffect, type PaneDropPayload, workspaceDrag } from '@/store/workspace/panes/pane-drag.ts'
import { carriesPaneContext } from '@/store/workspace/routing/pane-context-drag.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** If something is dragged over a tab for this long, the tab is activated, so that the thing can be dropped inside. */
const HOVER_MS = { pane: 1000, binding: 300, words: 300 }

export function useNewTabDrop(): (payload: PaneDropPayload, position?: TabPosition) => void {
  const store = useVelmora()
  return (payload, position) => {
    if (payload.kind === 'pane') store.movePaneToNewTab(payload.tabId, payload.paneId, position)
    else store.openBindingInNewTab(payload.binding, position, payload.envId)
  }
}

export interface WorkspaceTabDrag {
  /** Position of the line between two tabs, in pixels from the start of the strip. */
  insertionIndicator: Ref<number | null>
  hoveredDropTabId: Ref<string | null>
  dragover: (event: DragEvent) => void
  dragleave: (event: DragEvent) => void
  drop: (event: DragEvent) => void
}

export function useWorkspaceTabDrag(
  strip: Readonly<Ref<HTMLElement | null>>,
  isVertical: () => boolean,
): WorkspaceTabDrag {
  const store = useVelmora()
  const { state } = store
  const openInNewTab = useNewTabDrop()
  const insertionIndicator = ref<number | null>(null)
  const hoveredDropTabId = ref<string | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined

  function clear(): void {
    clearTimeout(timer)
    insertionIndicator.value = null
    hoveredDropTabId.value = null
  }
  watch(workspaceDrag, drag => !drag && clear())
  useEventListener(window, 'drop', clear)

  /** Positions of the pointer and the tabs along the strip. Tabs that are scrolled out of view are included. */
  function measure(event: DragEvent): { position: number; tabs: TabSpan[] } {
    const element = strip.value!
    const vertical = isVertical()
    const outer = element.getBoundingClientRect()
    const origin = vertical ? outer.top - element.scrollTop : outer.left - element.scrollLeft
    const tabs = [...element.querySelectorAll<HTMLElement>('[data-workspace-tab-id]')].map(tab => {
      const { left, right, top, bottom } = tab.getBoundingClientRect()
      const [start, end] = vertical ? [top, bottom] : [left, right]
      return { id: tab.dataset.workspaceTabId!, start: start - origin, end: end - origin }
    })
    return { position: (vertical ? event.clientY : event.clientX) - origin, tabs }
  }
  function hover(tabId: string, kind: keyof typeof HOVER_MS): void {
    insertionIndicator.value = null
    if (hoveredDropTabId.value === tabId) return
    clearTimeout(timer)
    hoveredDropTabId.value = tabId
    if (tabId !== state.activeTabId) timer = setTimeout(() => store.activateTab(tabId), HOVER_MS[kind])
  }
  /** Finds the tab under the pointer when text or files are dragged. They are meant for a prompt, which may be in that tab. */
  function findTabOnWay(event: DragEvent): string | null {
    const isForPrompt = carriesPaneContext(event) || event.dataTransfer?.types.includes('Files')
    if (workspaceDrag.value || !isForPrompt || !strip.value) return null
    const { position, tabs } = measure(event)
    return tabHitAt(position, tabs)
  }
  /** Returns what a drop would do: nothing, move a tab, or insert something into a tab or between two tabs. */
  function resolve(event: DragEvent) {
    const drag = workspaceDrag.value
    if (!drag || drag.kind === 'explorer' || !strip.value) return null
    const { position, tabs } = measure(event)
    const ids = tabs.map(({ id }) => id)
    const index = insertionIndexAt(position, tabs)
    const between = { target: insertionTarget(index, ids), offset: insertionOffset(index, tabs) }
    if (drag.kind === 'tab')
      return { drag, tabId: null, ...between, isNothing: isSamePlace(index, drag.tabId, ids) }
    const tabId = tabHitAt(position, tabs)
    return { drag, tabId, ...between, isNothing: drag.kind === 'pane' && drag.tabId === tabId }
  }

  return {
    insertionIndicator,
    hoveredDropTabId,
    dragover(event) {
      const onWay = findTabOnWay(event)
      if (onWay) return hover(onWay, 'words')
      const place = resolve(event)
      if (!place || place.isNothing) return clear()
      event.preventDefault()
      const { drag, tabId, offset } = place
      markDropEffect(event, drag.kind)
      if (tabId) return hover(tabId, drag.kind)
      clear()
      insertionIndicator.value = offset
    },
    dragleave(event) {
      if (!strip.value?.contains(event.relatedTarget as Node | null)) clear()
    },
    drop(event) {
      const place = resolve(event)
      clear()
      if (!place || place.isNothing) return
      event.preventDefault()
      const { drag, tabId, target } = place
      if (drag.kind === 'tab') {
        if (target) store.reorderTabs(drag.tabId, target.targetTabId, target.placement)
      } else if (!tabId) openInNewTab(drag, target ?? undefined)
      else if (drag.kind === 'pane') store.movePaneToTab(drag.tabId, drag.paneId, tabId)
      else store.dropScriptOnWorkspaceTab(tabId, drag.binding, drag.envId)
    },
  }
}
