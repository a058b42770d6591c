import { nextTick } from 'vue'
import { findPaneAddress } from '@/model/workspace/tabs/tab-lookup.ts'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { openThreadInSurface } from '@/store/ai/open-thread.ts'
import type { Velmora } from '@/store/store-slices.ts'
import { requestPaneReveal } from '@/store/workspace/panes/pane-reveal.ts'
import { AI_RAIL_KEY } from './ai-pane-handles.ts'

// In this file, a request is a question, plan or approval for which an agent waits. One shortcut moves the focus to it. Pressed
// again, the shortcut returns to where the focus was before.

const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
export const isOnRequest = (target: Element | null): boolean => target?.closest(REQUEST) != null

/** Opens a thread. As soon as its request is rendered, it gets the focus. */
export async function openRequest(store: Velmora, threadId: string, surface: string): Promise<void> {
  const shownIn = await openThreadInSurface(store, threadId, surface)
  // The prompt must not take the focus, because the request should have it.
  if (shownIn === 'rail') store.railComposerFocusPending.value = false
  const paneId = shownIn === 'rail' ? AI_RAIL_KEY : store.activePaneId.value
  if (paneId) requestPaneReveal(store.state, paneId, 'attention', true)
}

/** Focused element before the shortcut moved the focus to a request. */
let origin: { holder: HTMLElement; paneId?: string; threadId?: string } | null = null
export function noteOrigin(paneId: string | undefined): void {
  const holder = document.activeElement as HTMLElement
  origin = { holder, paneId, threadId: holder.closest<HTMLElement>('[data-thread-id]')?.dataset.threadId }
}
export const forgetOrigin = (): void => void (origin = null)

/** Returns the focus to where it was before the shortcut moved it to a request. Returns false if that element is gone. */
export function goBack(store: Velmora): boolean {
  const { holder, paneId, threadId } = origin ?? {}
  forgetOrigin()
  if (holder && canHoldFocus(holder)) {
    holder.focus({ preventScroll: true })
    return true
  }
  // The element isn't on the page, because its pane is in another tab, or now shows the request's thread. The pane is shown
  // again.
  const pane = paneId && findPaneAddress(store.state, paneId)
  if (!holder || !pane) return false
  store.focusPane(pane.tabId, pane.paneId, { keepKeyboard: true })
  if (threadId) store.activateAiThreadTab(pane.tabId, pane.paneId, threadId)
  void nextTick(() => {
    if (canHoldFocus(holder)) holder.focus({ preventScroll: true })
    else store.requestPaneFocus(pane.paneId)
  })
  return true
}
