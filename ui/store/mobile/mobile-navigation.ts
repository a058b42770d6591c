import { computed, type ComputedRef, effectScope, reactive, type Ref, ref, shallowRef, watch } from 'vue'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import {
  defaultMobileNavigation,
  findMobileSubPagePane,
  type MobileMorePage,
  type MobileNavigationState,
  type MobilePrimaryTab,
  type MobileSubPageEntry,
  readMobileNavigation,
  resolveMobileSubPageStack,
} from '@/model/mobile/navigation.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { state as appState } from '../app/state.ts'
import { useVelmora } from '../useVelmora.ts'

const STORAGE_KEY = 'velmora:mobileNavigation'

/**
 * Navigation in the phone layout. It knows the active tab, the page that is open in the tab "More", and the pages opened on top.
 */
export interface MobileNavigation {
  state: MobileNavigationState
  hydrated: Readonly<Ref<boolean>>
  /** Restores the position from before the page was reloaded. Only the first call has an effect. */
  hydrate: () => void
  setActiveTab: (tab: MobilePrimaryTab) => void
  /** Shows a page in the tab "More". Null shows the list of pages. */
  openMorePanel: (page: MobileMorePage | null) => void
  reset: () => void
  /** How many times the person can go back. */
  depth: ComputedRef<number>
  currentSubPageStack: ComputedRef<readonly MobileSubPageEntry[]>
  currentSubPage: ComputedRef<MobileSubPageEntry | null>
  /** Opens a page on top. Other pages that are open on top are closed. */
  openSubPage: (entry: MobileSubPageEntry) => void
  pushSubPage: (entry: MobileSubPageEntry) => void
  back: () => void
  /**
   * Call when a view opens within the current page. Going back then closes this view first. Call the returned function when the
   * view is closed in another way.
   */
  openInnerPage: (close: () => void) => () => void
  innerPageCount: ComputedRef<number>
  /** Closes the top page. If it was the only one, its pane is closed, too. */
  closeSubPage: () => void
}

interface Options {
  tabs: () => readonly WorkspaceTab[]
  closePane?: (address: PaneAddress) => unknown
  storage?: Pick<Storage, 'getItem' | 'setItem'> | undefined
}

function createMobileNavigation({
  tabs,
  closePane,
  storage = globalThis.localStorage,
}: Options): MobileNavigation {
  const state = reactive(defaultMobileNavigation())
  const hydrated = ref(false)
  const innerPages = shallowRef<{ close: () => void; over: number }[]>([])
  const activeStackKey = computed(() => (state.activeTab === 'more' && state.morePanel) || state.activeTab)
  const stored = () => state.subPageByTab[activeStackKey.value] ?? []
  const setStack = (stack: MobileSubPageEntry[]) => (state.subPageByTab[activeStackKey.value] = stack)
  const currentSubPageStack = computed(() => resolveMobileSubPageStack(tabs(), stored()))

  function read(): string | null {
    try {
      return storage?.getItem(STORAGE_KEY) ?? null
    } catch {
      return null
    }
  }
  watch(
    state,
    () => {
      if (!hydrated.value) return
      // If the browser can't store the position, it is lost when the page reloads.
      try {
        storage?.setItem(STORAGE_KEY, JSON.stringify(state))
      } catch {}
    },
    { deep: true },
  )

  return {
    state,
    hydrated,
    hydrate() {
      if (hydrated.value) return
      hydrated.value = true
      Object.assign(state, readMobileNavigation(read(), tabs()))
    },
    setActiveTab(tab) {
      // Tapping the tab "More" a second time shows its list of pages.
      if (tab === 'more' && state.activeTab === 'more') state.morePanel = null
      state.activeTab = tab
    },
    openMorePanel(page) {
      state.activeTab = 'more'
      state.morePanel = page
    },
    reset: () => void Object.assign(state, defaultMobileNavigation()),
    openInnerPage(close) {
      const page = { close, over: currentSubPageStack.value.length }
      innerPages.value = [...innerPages.value, page]
      return () => void (innerPages.value = innerPages.value.filter(other => other !== page))
    },
    innerPageCount: computed(() => innerPages.value.length),
    depth: computed(() => {
      const { length } = currentSubPageStack.value
      const isUnderMore = state.activeTab === 'more' && state.morePanel !== null
      return length + innerPages.value.filter(({ over }) => over <= length).length + Number(isUnderMore)
    }),
    currentSubPageStack,
    currentSubPage: computed(() => currentSubPageStack.value.at(-1) ?? null),
    openSubPage: entry => void setStack([entry]),
    // Pages whose pane is gone are dropped first, because they would hide the new page.
    pushSubPage: entry => void setStack([...currentSubPageStack.value, entry]),
    back() {
      const stack = currentSubPageStack.value
      const inner = innerPages.value.findLast(({ over }) => over === stack.length)
      if (inner) {
        // Removed immediately, because the component behind the inner page unregisters only later.
        innerPages.value = innerPages.value.filter(page => page !== inner)
        inner.close()
      } else if (stack.length) setStack(stack.slice(0, -1))
      else if (state.activeTab === 'more') state.morePanel = null
    },
    closeSubPage() {
      const stack = currentSubPageStack.value
      const [only] = stack
      setStack(stack.slice(0, -1))
      if (stack.length === 1 && only && 'paneId' in only) closePane?.(only)
    },
  }
}

let navigation: MobileNavigation | undefined
/** Returns the navigation of the phone layout. There is only one, which is kept when the shell's component is replaced. */
export function useMobileNavigation(): MobileNavigation {
  if (navigation) return navigation
  const store = useVelmora()
  const created = effectScope(true).run(() =>
    createMobileNavigation({
      tabs: () => appState.tabs,
      // A tab that was created on the desktop may have several panes. Only the last one closes the tab.
      closePane({ tabId, paneId }) {
        const root = appState.tabs.find(({ id }) => id === tabId)?.root ?? null
        if (listLayoutPanes(root).length > 1) void store.closeTabPane(tabId, paneId)
        else void store.closeTab(tabId)
      },
    }),
  )!
  onAppStateReset(appState, created.reset, { detached: true })
  return (navigation = created)
}

/** While `isOpen` returns true, going back calls `close` instead of leaving the current page. */
export function useMobileInnerPage(isOpen: () => boolean, close: () => void): void {
  const { openInnerPage } = useMobileNavigation()
  watch(isOpen, (now, _, onCleanup) => now && onCleanup(openInnerPage(close)), {
    immediate: true,
    flush: 'sync',
  })
}

/** Returns the phone's page for a pane. A script has a page of its own, from which its terminal opens. */
export function mobileEntryOf(
  tabs: readonly WorkspaceTab[],
  address: PaneAddress,
  labelOf: (paneId: string) => string,
): MobileSubPageEntry | null {
  const found = findMobileSubPagePane(tabs, address)
  if (!found) return null
  const { tabId, paneId } = address
  const { binding } = found.pane
  const label = labelOf(paneId)
  if (binding?.kind === 'script') return { kind: 'script', tabId, paneId, scriptId: binding.scriptId, label }
  if (binding?.kind === 'customScript') return { kind: 'customScript', tabId, paneId, label }
  return { kind: 'pane', tabId, paneId, label }
}

/** Opens the phone's page for a pane that was just opened or focused. */
export function showPaneOnMobile(address: PaneAddress): void {
  if (isTransientTabId(address.tabId)) return
  const store = useVelmora()
  const { currentSubPage, openSubPage, pushSubPage } = useMobileNavigation()
  const current = currentSubPage.value
  const tab = appState.tabs.find(({ id }) => id === address.tabId)
  if (!current && tab?.kind === 'dashboard' && tab.dashboardId) {
    const { dashboardId, id: tabId } = tab
    pushSubPage({ kind: 'dashboard', dashboardId, tabId, label: store.getTabLabel(tabId) ?? tab.name })
    return
  }
  if (current && 'paneId' in current && current.tabId === address.tabId && current.paneId === address.paneId)
    return
  const entry = mobileEntryOf(appState.tabs, address, store.getPaneTitle)
  if (!entry) return
  // A task replaces the page that is open. Otherwise, somebody who has looked at many tasks would have to go back as many times.
  const isTask = findMobileSubPagePane(appState.tabs, address)?.pane.binding?.kind === 'task'
  if (current?.kind === 'pane' && isTask) openSubPage(entry)
  else pushSubPage(entry)
}
