import { nextTick } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { findPaneAddress } from '@/model/workspace/tabs/tab-lookup.ts'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { noteKeyboard } from '@/platform/hand.ts'
import type { Velmora } from '@/store/store-slices.ts'
import { useAiPaneRegistry } from './ai-pane-handles.ts'

// The way of the keyboard to what an agent asks, and back to where the person was.

const ATTEMPTS = 60
const PAUSE_MS = 50
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
const THREAD = '[data-ai-thread-surface]'

/** The thread whose request has the keyboard. */
export const findThreadAnswered = (): string | undefined =>
  document.activeElement?.closest(REQUEST)?.closest<HTMLElement>(THREAD)?.dataset.threadId

/** Brings the keyboard to what a thread asks that was just opened, unless the person goes elsewhere meanwhile. */
export async function focusOpenedRequest(
  store: Pick<Velmora, 'activePaneId' | 'railComposerFocusPending'>,
  threadId: string,
  place: 'rail' | 'pane',
): Promise<void> {
  // Its prompt would take the keyboard as soon as it is there.
  if (place === 'rail') store.railComposerFocusPending.value = false
  const surface = `[data-ai-thread-surface="${place}"][data-thread-id="${CSS.escape(threadId)}"]`
  const find = () =>
    document.querySelector<HTMLElement>(`${surface} ${REQUEST}`) ??
    document.querySelector<HTMLElement>(`${surface}${REQUEST}`)
  await nextTick()
  let isFree = noteKeyboard()
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const request = find()
    const paneId = store.activePaneId.value
    if (request) return request.focus({ preventScroll: true })
    if (place === 'pane' && paneId && useAiPaneRegistry().get(paneId)?.focusAiPendingInput()) return
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS))
    // The pane that opens takes the keyboard first.
    if (attempt < 4) isFree = noteKeyboard()
    else if (!isFree()) return
  }
}

/** Where somebody was before a key led them to what an agent asks. */
let wayBack: (PaneAddress & { holder: HTMLElement }) | null = null
export function noteWayBack(from: PaneAddress): void {
  const { activeElement: holder } = document
  if (holder instanceof HTMLElement && !holder.closest(REQUEST)) wayBack = { ...from, holder }
}
/** Once it is answered, or the key is pressed again. False when they haven't come by the key, or that place is gone. */
export function goBack(store: Pick<Velmora, 'focusPane' | 'requestPaneFocus' | 'state'>): boolean {
  const way = wayBack
  wayBack = null
  if (!way || !document.activeElement?.closest(REQUEST)) return false
  const tabId = findPaneAddress(store.state, way.paneId)?.tabId
  if (!tabId) return false
  store.focusPane(tabId, way.paneId, { keepKeyboard: true })
  void nextTick(() => {
    if (canHoldFocus(way.holder)) way.holder.focus({ preventScroll: true })
    else store.requestPaneFocus(way.paneId)
  })
  return true
}
