import { nextTick, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** Calls `focus` when the workspace wants the keyboard in this pane and the pane is there to take it. */
export function useFocusOnPaneFocusRequest(options: { paneId: () => string; focus: () => void }): void {
  const { state, visiblePaneIds } = useVelmora()
  watch(
    () => state.paneFocusRequest,
    async request => {
      if (request?.paneId !== options.paneId()) return
      await nextTick()
      if (request === state.paneFocusRequest && visiblePaneIds.value.has(request.paneId)) options.focus()
    },
    { immediate: true },
  )
}
