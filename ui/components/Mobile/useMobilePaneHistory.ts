import { useEventListener } from '@vueuse/core'
import { effectScope, readonly, type Ref, shallowRef, watch } from 'vue'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { type MobilePaneRoute, readMobilePaneRoute, withMobilePaneRoute } from '@/model/mobile/pane-route.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import { state } from '@/store/app/state.ts'

const HISTORY_KEY = '__velmoraMobilePane'

export interface MobilePaneHistory {
  current: Readonly<Ref<MobilePaneRoute | null>>
  commitPaneId: Ref<string | null>
  /** Shows a pane above the current page. Going back returns to this page. */
  open: (route: MobilePaneRoute) => void
  close: () => void
}

function historyDepth(): number {
  const depth = isPlainRecord(history.state) ? history.state[HISTORY_KEY] : null
  return typeof depth === 'number' ? depth : 0
}

function createPaneHistory(): MobilePaneHistory {
  const { isMobile } = useLayoutMode()
  const current = shallowRef(readMobilePaneRoute(location.search))
  /** Whether the browser is still going back after a pane was closed. A pane that is opened meanwhile waits for this. */
  let isClosing = false
  let held: MobilePaneRoute | null = null

  function clear(): void {
    if (!current.value) return
    history.replaceState(history.state, '', withMobilePaneRoute(location, null))
    current.value = null
  }
  function open(route: MobilePaneRoute): void {
    if (isClosing) {
      held = route
      return
    }
    const entry = { ...history.state, [HISTORY_KEY]: historyDepth() + 1 }
    history.pushState(entry, '', withMobilePaneRoute(location, route))
    current.value = route
  }
  // When the window changes to the desktop layout, the pane is shown in its tab and needs no page.
  watch(
    () => state.ready && !isMobile.value,
    isDesktop => isDesktop && clear(),
    { immediate: true },
  )
  useEventListener(window, 'popstate', () => {
    isClosing = false
    current.value = readMobilePaneRoute(location.search)
    if (!isMobile.value) clear()
    const next = held
    held = null
    if (next && isMobile.value) open(next)
  })
  return {
    current: readonly(current),
    commitPaneId: shallowRef(null),
    open,
    close() {
      if (!current.value) return
      // If a link has opened the pane directly, there is no page to go back to. So only close the pane.
      if (!historyDepth()) return clear()
      current.value = null
      isClosing = true
      history.back()
    },
  }
}

let shared: MobilePaneHistory | undefined
/** Returns the shared instance. It is never disposed. */
export const useMobilePaneHistory = (): MobilePaneHistory =>
  (shared ??= effectScope(true).run(createPaneHistory)!)

/** Opens a pane above everything else on phones. On the desktop it is visible in its tab. */
export function useOpenPaneOnMobile(): (address: PaneAddress | null | undefined) => void {
  const { isMobile } = useLayoutMode()
  const { open } = useMobilePaneHistory()
  return address => {
    if (!address || !isMobile.value || isTransientTabId(address.tabId)) return
    open({ id: 'pane', params: { tab: address.tabId, pane: address.paneId } })
  }
}
