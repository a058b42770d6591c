import {
  applyInterfaceZoom,
  normalizeInterfaceZoom,
  stepInterfaceZoom,
  supportsInterfaceZoom,
} from '@/settings/interface-zoom.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'
import { mayReload } from '@/store/app/words-at-risk.ts'
import { useColorScheme } from '@/store/settings/useColorScheme.ts'
import { windowFullscreenRequested } from '../registries.ts'
import { handledAction, type ShortcutHandlerGroup } from './types.ts'

export const createInterfaceZoomShortcutHandlers: ShortcutHandlerGroup = store => {
  const { state } = store
  const scheme = useColorScheme()

  const zoom = (next: (factor: number) => number) => () => {
    const factor = normalizeInterfaceZoom(state.settingsDraft.interfaceZoom)
    const wanted = next(factor)
    if (!supportsInterfaceZoom() || wanted === factor) return false
    state.settingsDraft.interfaceZoom = wanted
    // The zoom is applied immediately, because saving the setting takes a moment.
    void applyInterfaceZoom(wanted)
    return true
  }
  const host =
    (act: (bridge: NonNullable<ReturnType<typeof getDesktopWindowBridge>>) => Promise<unknown>) => () => {
      const bridge = getDesktopWindowBridge()
      return bridge ? handledAction(store, () => act(bridge))() : false
    }
  const zoomIn = zoom(factor => stepInterfaceZoom(factor, 1))
  return {
    zoomInInterface: zoomIn,
    zoomInInterfaceAlt: zoomIn,
    zoomOutInterface: zoom(factor => stepInterfaceZoom(factor, -1)),
    resetInterfaceZoom: zoom(() => 1),
    toggleWindowFullscreen() {
      if (!getDesktopWindowBridge()) return false
      const pane = state.fullscreenPane
      windowFullscreenRequested.value = !pane && !windowFullscreenRequested.value
      if (pane) store.togglePaneFullscreen(pane.tabId, pane.paneId)
      return true
    },
    reloadWindow: host(async bridge => {
      if (await mayReload()) await bridge.reload()
    }),
    toggleDevTools: host(bridge => bridge.toggleDevTools()),
    quitApp: host(bridge => bridge.quit()),
    toggleColorScheme() {
      scheme.preference.value = scheme.isDark.value ? 'light' : 'dark'
      return true
    },
  }
}
