import { palette } from '@/commands/palette/palette-store.ts'
import {
  normalizeInterfaceZoom,
  stepInterfaceZoom,
  supportsInterfaceZoom,
} from '@/settings/interface-zoom.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'
import { useColorScheme } from '@/store/settings/useColorScheme.ts'
import { areShortcutsBlockedByModal } from '../scope-resolution.ts'
import { handled, type ShortcutHandlerGroup } from './types.ts'

export const globalHandlers: ShortcutHandlerGroup = store => {
  const { state } = store
  const scheme = useColorScheme()

  const zoom = (next: (factor: number) => number) => () => {
    const factor = normalizeInterfaceZoom(state.settingsDraft.interfaceZoom)
    const wanted = next(factor)
    if (!supportsInterfaceZoom() || wanted === factor) return false
    state.settingsDraft.interfaceZoom = wanted
    return true
  }
  const host =
    (act: (bridge: NonNullable<ReturnType<typeof getDesktopWindowBridge>>) => Promise<unknown>) => () => {
      const bridge = getDesktopWindowBridge()
      return bridge ? handled(store, () => act(bridge))() : false
    }
  const zoomIn = zoom(factor => stepInterfaceZoom(factor, 1))
  return {
    commandPalette() {
      // A dialog that waits for an answer stays in front.
      if (!palette.open && areShortcutsBlockedByModal()) return false
      palette.open = !palette.open
      return true
    },
    undo: handled(store, store.undo),
    redo: handled(store, store.redo),
    openSettings: handled(store, () => (state.settingsOpen ? store.closeSettings() : store.openSettings())),
    newWorkspace() {
      if (areShortcutsBlockedByModal()) return false
      store.newWorkspace()
      return true
    },
    closeCurrentTab: handled(store, store.closeCurrentTab),
    reopenClosedWorkspace: handled(store, store.reopenLastClosedWorkspace),
    zoomInInterface: zoomIn,
    zoomInInterfaceAlt: zoomIn,
    zoomOutInterface: zoom(factor => stepInterfaceZoom(factor, -1)),
    resetInterfaceZoom: zoom(() => 1),
    toggleWindowFullscreen: host(async bridge => bridge.setFullscreen(!(await bridge.isFullscreen()))),
    reloadWindow: host(bridge => bridge.reload()),
    toggleDevTools: host(bridge => bridge.toggleDevTools()),
    quitApp: host(bridge => bridge.quit()),
    toggleColorScheme() {
      scheme.preference.value = scheme.isDark.value ? 'light' : 'dark'
      return true
    },
  }
}
