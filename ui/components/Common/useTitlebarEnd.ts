import { computed, type ComputedRef } from 'vue'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { state } from '@/store/app/state.ts'

/** Keeps a header clear of the window's own buttons, unless those stand over the explorer. */
export function useTitlebarEnd(): ComputedRef<string> {
  const { explorerCollapsed } = useExplorerPaneLayout()
  return computed(() =>
    state.settings.explorerSide === 'right' && !explorerCollapsed.value ? '' : 'app-titlebar-end',
  )
}
