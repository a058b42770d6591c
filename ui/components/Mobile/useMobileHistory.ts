import { useEventListener } from '@vueuse/core'
import { nextTick, onScopeDispose, watch } from 'vue'
import { mobileHistoryDepth, withMobileHistoryDepth } from '@/model/mobile/navigation.ts'
import type { MobileNavigation } from '@/store/mobile/mobile-navigation.ts'

/** How long the browser may take to go back. */
const GO_MS = 1000
type Back = Pick<MobileNavigation, 'back' | 'closeSubPage'>

const ON_TOP = ['dialog', 'alertdialog', 'menu'].map(role => `[role=${role}][data-state=open]`).join()
/** As its own key does, so that it may ask first. False where there is none. */
function closeTopmostDialog(document: Document): boolean {
  const dialog = [...document.querySelectorAll(ON_TOP)].at(-1)
  const escape = { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true }
  dialog?.dispatchEvent(new KeyboardEvent('keydown', escape))
  return !!dialog
}

/**
 * Gives each page that lies over another an entry in the browser's history, so that the system's way back leads out of it.
 * Going back in the page takes the entries along.
 */
export function useMobileHistory(navigation: MobileNavigation, window: Window = globalThis.window): Back {
  const { history } = window
  const { back, closeSubPage, currentSubPageStack, depth, hydrated } = navigation
  const historyDepth = () => mobileHistoryDepth(history.state)
  /** A move that the browser hasn't answered yet. */
  let going: { target: number; timer: number } | null = null
  let wanted: number | null = null
  /** One that came too late to wait for. */
  let ignored: number | null = null
  let pending: 'back' | 'close' | null = null
  let isPopping = false

  const attempt = (act: () => void): boolean => {
    try {
      act()
      return true
    } catch {
      return false
    }
  }
  function sync(target: number): void {
    if (!hydrated.value || isPopping) return
    if (going) {
      wanted = target
      return
    }
    const from = historyDepth()
    for (let level = from + 1; level <= target; level++)
      if (!attempt(() => history.pushState(withMobileHistoryDepth(history.state, level), ''))) return
    if (target < from && attempt(() => history.go(target - from)))
      going = { target, timer: window.setTimeout(() => settle(true), GO_MS) }
  }
  function settle(isLate: boolean): void {
    if (!going) return
    window.clearTimeout(going.timer)
    ignored = isLate ? going.target : null
    going = null
    const next = wanted
    wanted = null
    if (next !== null) sync(next)
  }

  let isReturning = false
  /** The way back leads out of what lies on top; the page beneath stays, and hears nothing of it. */
  function closeOnTop(event: PopStateEvent): void {
    const isBack = !isReturning && !going && !pending && closeTopmostDialog(window.document)
    if (isBack) history.forward()
    if (isBack || isReturning) event.stopImmediatePropagation()
    isReturning = isBack
  }
  useEventListener(window, 'popstate', closeOnTop, { capture: true })
  useEventListener(window, 'popstate', ({ state }) => {
    if (going) return settle(false)
    const popped = mobileHistoryDepth(state)
    const isLate = ignored === popped
    ignored = null
    if (isLate) return
    const action = pending
    pending = null
    const before = depth.value
    // A move forward leads to nothing that is still there.
    if (!before || (!action && popped >= before)) return
    isPopping = true
    if (action === 'close') closeSubPage()
    else for (let level = before; level > popped; level--) back()
    isPopping = false
    sync(depth.value)
  })
  watch(hydrated, async now => {
    if (!now) return
    await nextTick()
    sync(depth.value)
  })
  // At once: the entry has to be there before somebody can go back.
  watch(depth, sync, { flush: 'sync' })
  onScopeDispose(() => window.clearTimeout(going?.timer))

  function leave(action: 'back' | 'close', directly: () => void): void {
    if (going || !historyDepth()) return directly()
    pending = action
    if (attempt(() => history.back())) return
    pending = null
    directly()
  }
  return {
    back: () => (depth.value ? leave('back', back) : back()),
    closeSubPage: () => (currentSubPageStack.value.length ? leave('close', closeSubPage) : closeSubPage()),
  }
}
