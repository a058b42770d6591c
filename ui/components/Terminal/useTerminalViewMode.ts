import { computed, type ComputedRef } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

type ViewMode = 'raw' | 'blocks'

export interface TerminalViewMode {
  /** Whether this terminal could show its commands at all. */
  available: ComputedRef<boolean>
  /** Its shell tells nothing of them. */
  locked: ComputedRef<boolean>
  /** Null for a terminal that has no choice. */
  mode: ComputedRef<ViewMode | null>
  /** Whether anything has changed. */
  set: (mode: ViewMode) => boolean
  toggle: () => boolean
}

/** Whether a shell's pane shows its commands as blocks or as a plain terminal. */
export function useTerminalViewMode(paneId: () => string): TerminalViewMode {
  const store = useVelmora()
  const { state } = store
  const available = computed(
    () => state.settings.terminalBlocksEnabled && store.getPaneBinding(paneId())?.kind === 'shell',
  )
  const locked = computed(() => {
    const snapshot = state.terminalPanes[paneId()]
    // Also once it has ended: another view would start the next one by itself.
    return !!snapshot?.sessionId && !snapshot.shellIntegration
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
