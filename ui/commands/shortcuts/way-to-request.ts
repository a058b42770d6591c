import { nextTick } from 'vue'
import { findPaneAddress } from '@/model/workspace/tabs/tab-lookup.ts'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { openThreadInSurface } from '@/store/ai/open-thread.ts'
import type { Velmora } from '@/store/store-slices.ts'
import { requestPaneReveal } from '@/store/workspace/panes/pane-reveal.ts'
import { AI_RAIL_KEY } from './ai-pane-handles.ts'

// A request is an agent's question, plan or request for permission. One shortcut focuses it, and returns to the previous focus.

const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
export const isOnRequest = (target: Element | null): boolean => target?.closest(REQUEST) != null

/** Opens a thread and focuses its request once that is rendered. */
export async function openRequest(store: Velmora, threadId: string, surface: string): Promise<void> {
  const shownIn = await openThreadInSurface(store, threadId, surface)
  // The prompt would take the focus from the request.
  if (shownIn === 'rail') store.railComposerFocusPending.value = false
  const paneId = shownIn === 'rail' ? AI_RAIL_KEY : store.activePaneId.value
  if (paneId) requestPaneReveal(store.state, paneId, 'attention', true)
}

/** The focused element before the shortcut led to a request. */
let origin: { holder: HTMLElement; paneId?: string; threadId?: string } | null = null
export function noteOrigin(paneId: string | undefined): void {
  const holder = document.activeElement as HTMLElement
  origin = { holder, paneId, threadId: holder.closest<HTMLElement>('[data-thread-id]')?.dataset.threadId }
}
export const forgetOrigin = (): void => void (origin = null)

/** Restores that focus; false if there is none or the element is gone. */
export function goBack(store: Velmora): boolean {
  const { holder, paneId, threadId } = origin ?? {}
  forgetOrigin()
  if (holder && canHoldFocus(holder)) {
    holder.focus({ preventScroll: true })
    return true
  }
  // The pane is in another tab, or now shows the request's thread.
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
