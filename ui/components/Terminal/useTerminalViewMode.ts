import { computed, type ComputedRef } from 'vue'
import { hasBackendCapability } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type ViewMode = 'raw' | 'blocks'

export interface TerminalViewMode {
  /** Whether this terminal can show blocks at all. */
  available: ComputedRef<boolean>
  /** Whether only the plain view is possible, because the shell doesn't mark where commands begin and end. */
  locked: ComputedRef<boolean>
  /** The selected view; null if the terminal has no blocks. */
  mode: ComputedRef<ViewMode | null>
  set: (mode: ViewMode) => boolean
  toggle: () => boolean
}

export function useTerminalViewMode(paneId: () => string): TerminalViewMode {
  const store = useVelmora()
  const { state } = store
  const available = computed(
    () => state.settings.terminalBlocksEnabled && store.getPaneBinding(paneId())?.kind === 'shell',
  )
  const locked = computed(() => {
    const snapshot = state.terminalPanes[paneId()]
    // An ended shell keeps its view, because another view would start the next shell automatically.
    if (snapshot?.sessionId) return !snapshot.shellIntegration
    // Until the shell is known, show the plain view. Changing from blocks to it would need a second connection.
    return hasBackendCapability('shell-without-blocks-v1')
  })
  const mode = computed(() => {
    if (!available.value) return null
    return locked.value || store.getTerminalViewMode(paneId()) === 'raw' ? 'raw' : 'blocks'
  })
  function set(next: ViewMode): boolean {
    if (!available.value || locked.value || mode.value === next) return false
    if (!store.setTerminalViewMode(paneId(), next)) return false
    store.requestPaneFocus(paneId())
    return true
  }
  return {
    available,
    locked,
    mode,
    set,
    toggle: () => set(mode.value === 'raw' ? 'blocks' : 'raw'),
  }
}
