import { nextTick, watch } from 'vue'
import { mayTakeKeyboard } from '@/commands/shortcuts/typing-ahead.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Calls `focus` when the workspace wants the keyboard in this pane and the pane is there to take it. */
export function useFocusOnPaneFocusRequest(options: { paneId: () => string; focus: () => void }): void {
  const { state, visiblePaneIds } = useVelmora()
  watch(
    () => state.paneFocusRequest,
    async (request, before) => {
      if (request?.paneId !== options.paneId()) return
      const isLate = before === undefined
      await nextTick()
      if (request !== state.paneFocusRequest || !visiblePaneIds.value.has(request.paneId)) return
      if (!isLate || mayTakeKeyboard(request.paneId)) options.focus()
    },
    { immediate: true },
  )
}
