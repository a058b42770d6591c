import { useEventListener } from '@vueuse/core'
import { nextTick, onScopeDispose, watch } from 'vue'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { mobileHistoryDepth, withMobileHistoryDepth } from '@/model/mobile/navigation.ts'
import type { MobileNavigation } from '@/store/mobile/mobile-navigation.ts'
import { useMobilePaneHistory } from './useMobilePaneHistory.ts'

const GO_MS = 1000
type Back = Pick<MobileNavigation, 'back' | 'closeSubPage'>

const ON_TOP = ['dialog', 'alertdialog', 'menu'].map(role => `[role=${role}][data-state=open]`).join()
/** Sends Escape to the topmost dialog, so that it may ask for confirmation. Returns false if there is none. */
function closeTopmostDialog(document: Document): boolean {
  const dialog = [...document.querySelectorAll(ON_TOP)].at(-1)
  const escape = { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true }
  dialog?.dispatchEvent(new KeyboardEvent('keydown', escape))
  return !!dialog
}

/** Marks all entries of the browser's history above the lowest one, from which the back button leaves the app. */
const ABOVE = '__velmoraAbove'
const isAbove = (state: unknown) => isPlainRecord(state) && state[ABOVE] === true

/**
 * Adds an entry to the browser's history for each page that covers another, so that the phone's back button closes it. Going back
 * inside the app removes the entries.
 */
export function useMobileHistory(navigation: MobileNavigation): Back {
  const { history } = window
  const { back, closeSubPage, currentSubPageStack, depth, hydrated } = navigation
  const historyDepth = () => mobileHistoryDepth(history.state)
  /** The change of the history that the browser is still carrying out. */
  let going: { target: number; timer: number } | null = null
  let wanted: number | null = null
  /** Target of a change that took too long. When its event finally arrives, it is ignored. */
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

  let wasAbove = isAbove(history.state)
  const { current: paneRoute } = useMobilePaneHistory()
  /**
   * Adds an entry when a menu or dialog opens while no page covers another. Without it, the phone's back button would leave the app
   * and not close the menu.
   */
  useEventListener(window.document, 'focusin', ({ target }) => {
    const isCovered = depth.value > 0 || paneRoute.value !== null
    if (wasAbove || going || isCovered || !(target as Element).closest(ON_TOP)) return
    wasAbove = attempt(() => history.pushState({ ...history.state, [ABOVE]: true }, ''))
  })

  let isReturning = false
  /** If a dialog is open, the phone's back button closes only this. The page below stays, and isn't told. */
  function closeOnTop(event: PopStateEvent): void {
    const isBack = !isReturning && !going && !pending && closeTopmostDialog(window.document)
    if (isBack) history.forward()
    // Nothing was open above the lowest entry any more, so the person wants to leave the app.
    else if (wasAbove && !isAbove(event.state)) history.back()
    wasAbove = isAbove(event.state)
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
    // Ignore the browser's "Forward", because the pages there no longer exist.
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
  // Add the entry at once, because it must exist before the person can go back.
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
