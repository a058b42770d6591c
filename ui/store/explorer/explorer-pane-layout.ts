/*
 * Decides whether the explorer is docked, collapsed or floating, and how wide it is. The collapsed
 * flag and the size live in the app state, while the open flag, the panel element and the close
 * timer live in one closure that all callers share. While the explorer floats, pointer and focus
 * events from the whole document either cancel a delayed close or start it. The component that
 * renders the panel must set `floatingExplorerPanelRef`, or elements inside it count as outside.
 */
import { useEventListener } from '@vueuse/core'
import { computed, effectScope, ref, watch, type ComputedRef, type Ref, type WritableComputedRef } from 'vue'
import { useWindowInUse } from '@/platform/window-in-use.ts'
import { useLayoutMode } from '../app/layout-mode.ts'
import { state } from '../app/state.ts'
import { clampExplorerPaneSize } from '@/model/explorer/explorer-pane.ts'

/**
 * Time in which the pointer or the focus can return before the floating explorer closes.
 */
const CLOSE_DELAY_MS = 500
/** Menus, popovers and dialogs are rendered elsewhere in the document. Using them must not close the floating explorer. */
const RETAINED =
  '[data-floating-explorer-retain], [role="menu"], [role="dialog"], [data-reka-popper-content-wrapper]'

export interface ExplorerPaneLayout {
  explorerCollapsed: WritableComputedRef<boolean>
  /** Width of the explorer in percent of the window's width. 0 while it is collapsed. */
  splitSidebarSize: WritableComputedRef<number>
  floatingExplorerOpen: Readonly<Ref<boolean>>
  /** Whether the explorer's panels are visible. Phones always show them as pages. */
  isExplorerVisible: ComputedRef<boolean>
  /** Whether the column with the projects is hidden together with the explorer, because both are on the same side. */
  railInFloatingExplorer: ComputedRef<boolean>
  floatingExplorerPanelRef: Ref<HTMLElement | null>
  /**
   * With a size of 25, a window of 1440px and a rail of 40px, the width is 350px. Sizes of 10 and
   * 50 would give 140px and 700px, which are limited to 280px and 520px.
   */
  floatingExplorerStyle: ComputedRef<{ width: string }>
  floatingExplorerHoverEnabled: ComputedRef<boolean>
  toggleExplorerCollapsed: () => void
  /**
   * Does nothing while the explorer is docked or the window isn't in use.
   */
  openFloatingExplorer: () => void
  /**
   * Unlike `openFloatingExplorer`, this also works while the window isn't in use.
   */
  revealFloatingExplorer: () => void
  closeFloatingExplorer: () => void
  requestFloatingExplorerClose: (event: PointerEvent | FocusEvent) => void
}

function create(): ExplorerPaneLayout {
  const open = ref(false)
  const panel = ref<HTMLElement | null>(null)
  const isWindowInUse = useWindowInUse()
  const { isMobile } = useLayoutMode()
  let timer: ReturnType<typeof setTimeout> | undefined

  // A target that is null or no element doesn't belong, so leaving the document counts as leaving
  // the explorer.
  const belongs = (target: EventTarget | null) =>
    target instanceof Element && (panel.value?.contains(target) || target.closest(RETAINED) !== null)
  // The timer must be reset as well as cleared, because `startClose` does nothing while it is set.
  function cancelClose(): void {
    clearTimeout(timer)
    timer = undefined
  }
  // Further events outside don't restart a running timer, so moving the pointer around doesn't
  // postpone the close. If the focus is still inside when the time is up, the explorer stays open
  // until a later event outside starts a new timer.
  function startClose(): void {
    timer ??= setTimeout(() => {
      timer = undefined
      if (!belongs(document.activeElement)) open.value = false
    }, CLOSE_DELAY_MS)
  }
  function close(): void {
    cancelClose()
    open.value = false
  }
  function show(): void {
    cancelClose()
    open.value = true
  }
  function follow(event: Event): void {
    if (!open.value) return
    if (belongs(event.target)) cancelClose()
    else startClose()
  }
  useEventListener(document, 'pointerover', follow)
  useEventListener(document, 'focusin', follow)

  const explorerCollapsed = computed({
    get: () => state.explorerPane.collapsed,
    set: collapsed => (state.explorerPane.collapsed = collapsed),
  })
  const hoverEnabled = computed(() => explorerCollapsed.value && isWindowInUse.value)
  watch([explorerCollapsed, isWindowInUse], ([collapsed, inUse]) => {
    // If the explorer has the focus, it stays open while another window is used, so that typing continues there afterwards.
    if (!collapsed || (!inUse && !belongs(document.activeElement))) close()
  })

  return {
    explorerCollapsed,
    splitSidebarSize: computed({
      get: () => (explorerCollapsed.value ? 0 : state.explorerPane.size),
      // Ignored while collapsed, so that the reported size of 0 can't replace the width to which
      // the explorer expands again.
      set: size => {
        if (!explorerCollapsed.value) state.explorerPane.size = clampExplorerPaneSize(size)
      },
    }),
    floatingExplorerOpen: open,
    isExplorerVisible: computed(() => isMobile.value || !explorerCollapsed.value || open.value),
    railInFloatingExplorer: computed(
      () =>
        explorerCollapsed.value &&
        (state.settings.explorerSide === 'right') === (state.settings.projectRailSide === 'right'),
    ),
    floatingExplorerPanelRef: panel,
    floatingExplorerStyle: computed(() => ({
      width: `clamp(280px, calc((100vw - var(--project-space-rail-width, 0px)) * ${state.explorerPane.size} / 100), 520px)`,
    })),
    floatingExplorerHoverEnabled: hoverEnabled,
    toggleExplorerCollapsed: () => {
      explorerCollapsed.value = !explorerCollapsed.value
      close()
    },
    openFloatingExplorer: () => {
      if (hoverEnabled.value) show()
    },
    revealFloatingExplorer: () => {
      if (explorerCollapsed.value) show()
    },
    closeFloatingExplorer: close,
    // `relatedTarget` is the element that the pointer or the focus moves to.
    requestFloatingExplorerClose: event => {
      if (!open.value) return
      if (belongs(event.relatedTarget)) cancelClose()
      else startClose()
    },
  }
}

let shared: ExplorerPaneLayout | undefined

export function useExplorerPaneLayout(): ExplorerPaneLayout {
  // The scope is detached, so the listeners and watchers outlive the component that happens to
  // call this first.
  return (shared ??= effectScope(true).run(create)!)
}
