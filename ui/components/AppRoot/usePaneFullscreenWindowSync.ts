/*
 * Turns a wanted state, from a fullscreen pane or a direct request, into calls to the desktop
 * host. Leaving, also when the scope ends, asks for “off” only after an earlier “on”.
 */
import { onScopeDispose, watch } from 'vue'
import { windowFullscreenRequested } from '@/commands/shortcuts/registries.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'

/** Puts the window in full screen together with a pane, and only restores it if it wasn't in full screen before. */
export function usePaneFullscreenWindowSync(state: Pick<AppState, 'fullscreenPane'>): void {
  let newest = 0
  let requested: boolean | null = null
  let switchedOn = false

  async function request(on: boolean): Promise<void> {
    const sequence = ++newest
    // Of several calls in the same tick only the last still matches newest: “on” followed at once
    // by “off” sends just the “off”.
    await Promise.resolve()
    if (sequence !== newest || requested === on) return
    const host = getDesktopWindowBridge()
    if (!host) return
    requested = on
    try {
      await host.setFullscreen(on)
    } catch (error) {
      console.error('Failed to sync pane fullscreen with host window fullscreen.', error)
      // Forgets the failed state, or the same request would be skipped next time. A newer request
      // keeps its own.
      if (sequence === newest) requested = null
    }
  }
  function leave(): void {
    if (!switchedOn) return
    switchedOn = false
    void request(false)
  }

  watch(
    () => state.fullscreenPane !== null || windowFullscreenRequested.value,
    wanted => {
      if (!wanted) return leave()
      switchedOn = true
      void request(true)
    },
    { immediate: true },
  )
  onScopeDispose(leave)
}
