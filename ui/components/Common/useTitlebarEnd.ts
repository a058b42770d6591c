import { computed, type ComputedRef } from 'vue'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { state } from '@/store/app/state.ts'

/** Keeps a header clear of the window's buttons, unless those stand over the explorer. */
export function useTitlebarEnd(): ComputedRef<string> {
  const { explorerCollapsed } = useExplorerPaneLayout()
  return computed(() => {
    const { explorerSide } = state.settings
    if (explorerCollapsed.value) return 'app-titlebar-start app-titlebar-end'
    return explorerSide === 'right' ? 'app-titlebar-start' : 'app-titlebar-end'
  })
}
