/*
 * Mirrors the state of the desktop window in refs and passes the button actions on to the desktop
 * bridge. Without a bridge, as in a browser, the state keeps its initial values and the handlers
 * do nothing. Once the first caller is mounted, resize events from the page and from the bridge
 * both lead to `refresh`, which fills the refs that all callers read.
 */
import { createSharedComposable } from '@vueuse/core'
import { onMounted, onScopeDispose, reactive, type Ref, toRefs, type ToRefs } from 'vue'
import { getHostPlatform } from '@/platform/host-system.ts'
import { useWindowInUse } from '@/platform/window-in-use.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'

interface WindowChromeState {
  isDesktop: boolean
  isMaximized: boolean
  isFullscreen: boolean
  hostPlatform: string
}
export interface WindowChrome extends ToRefs<WindowChromeState> {
  isFocused: Readonly<Ref<boolean>>
  handleClose: () => Promise<void>
  handleMinimize: () => Promise<void>
  handleToggleMaximize: () => Promise<void>
}

/**
 * State of the application's window, and functions to control it. All callers share one instance. Reading the state is slow, and
 * happens at each step while the window is being resized.
 */
export const useWindowChrome = createSharedComposable((): WindowChrome => {
  const state = reactive<WindowChromeState>({
    isDesktop: false,
    isMaximized: false,
    isFullscreen: false,
    hostPlatform: getHostPlatform(),
  })

  // Number of the latest request. If resizing starts requests 1 and 2 and the answer to 1 arrives
  // last, 1 is no longer the newest, so its outdated values are dropped.
  let newest = 0
  async function refresh(): Promise<void> {
    const request = ++newest
    const host = getDesktopWindowBridge()
    if (!host) return
    const [maximized, fullscreen] = await Promise.all([host.isMaximized(), host.isFullscreen()])
    if (request !== newest) return
    state.isMaximized = maximized
    state.isFullscreen = fullscreen
  }

  const releases: (() => void)[] = []
  onMounted(() => {
    state.hostPlatform = getHostPlatform()
    const host = getDesktopWindowBridge()
    if (!host) return
    state.isDesktop = true
    const onResize = () => void refresh()
    window.addEventListener('resize', onResize)
    releases.push(() => window.removeEventListener('resize', onResize), host.onResized(onResize))
    void refresh()
  })
  onScopeDispose(() => {
    // Outdates a request that is still running, so its answer no longer changes the state after
    // disposal.
    newest++
    for (const release of releases) release()
  })

  return {
    ...toRefs(state),
    isFocused: useWindowInUse(),
    handleClose: async () => getDesktopWindowBridge()?.close(),
    handleMinimize: async () => getDesktopWindowBridge()?.minimize(),
    handleToggleMaximize: async () => {
      await getDesktopWindowBridge()?.toggleMaximize()
      // Reads the state again right after the toggle, without relying on a resize event.
      await refresh()
    },
  }
})
