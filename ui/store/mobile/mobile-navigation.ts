import { computed, type ComputedRef, effectScope, reactive, type Ref, ref, shallowRef, watch } from 'vue'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import {
  defaultMobileNavigation,
  findMobileSubPagePane,
  type MobileMorePage,
  type MobileNavigationState,
  type MobilePrimaryTab,
  type MobileStackKey,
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

/** Navigation in the phone layout: the active tab, the page under More, and the pages opened on top. */
export interface MobileNavigation {
  state: MobileNavigationState
  hydrated: Readonly<Ref<boolean>>
  /** Restores the last position. Only the first call has an effect. */
  hydrate: () => void
  setActiveTab: (tab: MobilePrimaryTab) => void
  /** Null shows the list of pages. */
  openMorePanel: (page: MobileMorePage | null) => void
  reset: () => void
  activeStackKey: ComputedRef<MobileStackKey>
  /** How many times the person can go back. */
  depth: ComputedRef<number>
  currentSubPageStack: ComputedRef<readonly MobileSubPageEntry[]>
  currentSubPage: ComputedRef<MobileSubPageEntry | null>
  /** Replaces the pages opened on top. */
  openSubPage: (entry: MobileSubPageEntry) => void
  pushSubPage: (entry: MobileSubPageEntry) => void
  back: () => void
  /** Registers a view within the current page, which `back` closes first. Returns a function to unregister it. */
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

export function createMobileNavigation({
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
      // Without storage, the position just isn't saved.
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
      // Tapping More again shows its list of pages.
      if (tab === 'more' && state.activeTab === 'more') state.morePanel = null
      state.activeTab = tab
    },
    openMorePanel(page) {
      state.activeTab = 'more'
      state.morePanel = page
    },
    reset: () => void Object.assign(state, defaultMobileNavigation()),
    activeStackKey,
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
    // Drop pages whose pane is gone, as they would hide the new page.
    pushSubPage: entry => void setStack([...currentSubPageStack.value, entry]),
    back() {
      const stack = currentSubPageStack.value
      const inner = innerPages.value.findLast(({ over }) => over === stack.length)
      if (inner) {
        // Remove the inner page right away, as its component unregisters later.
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
/** The page's navigation. It is kept when the shell component is replaced. */
export function useMobileNavigation(): MobileNavigation {
  if (navigation) return navigation
  const store = useVelmora()
  const created = effectScope(true).run(() =>
    createMobileNavigation({
      tabs: () => appState.tabs,
      // A tab created on the desktop may have other panes. Close the tab only with its last pane.
      closePane({ tabId, paneId }) {
        const root = appState.tabs.find(({ id }) => id === tabId)?.root ?? null
        if (listLayoutPanes(root).length > 1) store.closeTabPane(tabId, paneId)
        else void store.closeTab(tabId)
      },
    }),
  )!
  onAppStateReset(appState, created.reset, { detached: true })
  return (navigation = created)
}

/** Registers a view within the current page while `isOpen` returns true. */
export function useMobileInnerPage(isOpen: () => boolean, close: () => void): void {
  const { openInnerPage } = useMobileNavigation()
  watch(isOpen, (now, _, onCleanup) => now && onCleanup(openInnerPage(close)), {
    immediate: true,
    flush: 'sync',
  })
}

/** The phone page for a pane. A script has its own page, from which its terminal opens. */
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

/** Shows a pane that was just opened or focused. */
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
  // A task replaces the open page. Otherwise, after looking at many tasks, going back would take as many steps.
  const isTask = findMobileSubPagePane(appState.tabs, address)?.pane.binding?.kind === 'task'
  if (current?.kind === 'pane' && isTask) openSubPage(entry)
  else pushSubPage(entry)
}
