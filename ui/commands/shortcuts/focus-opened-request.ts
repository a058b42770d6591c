import { nextTick } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { Velmora } from '@/store/store-slices.ts'
import { useAiPaneRegistry } from './ai-pane-handles.ts'
import { isEditableElement } from './scope-resolution.ts'

const ATTEMPTS = 20
const PAUSE_MS = 50
/** Nobody has read sooner what they hadn't seen before. */
const READING_MS = 600
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'

function focusInRail(): boolean {
  const request = document.querySelector<HTMLElement>(`[data-ai-thread-surface="rail"] ${REQUEST}`)
  request?.focus()
  return !!request
}

/** Brings the keyboard to what a thread asks that was just opened, unless the person goes elsewhere meanwhile. */
export async function focusOpenedRequest(
  store: Pick<Velmora, 'activePaneId' | 'railComposerFocusPending' | 'state'>,
  threadId: string,
  place: 'rail' | 'pane',
): Promise<void> {
  const isInRail = place === 'rail'
  const paneId = store.activePaneId.value
  const isThere = () =>
    isInRail
      ? store.state.aiRail.view === 'thread' && store.state.aiRail.threadId === threadId
      : store.activePaneId.value === paneId
  // Its prompt would take the keyboard as soon as it is there.
  if (isInRail) store.railComposerFocusPending.value = false
  await nextTick()
  for (let attempt = 0; attempt < ATTEMPTS && isThere(); attempt++) {
    if (isInRail ? focusInRail() : paneId && useAiPaneRegistry().get(paneId)?.focusAiPendingInput()) return
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS))
  }
}

let wayBack: { threadId: string; isNear: () => boolean; go: () => void } | null = null
/** To be called before a key leads from a pane to what a thread asks elsewhere, which may hide that pane. */
export function noteWayBack(
  store: Pick<Velmora, 'focusPane' | 'requestPaneFocus' | 'state' | 'togglePaneFullscreen'>,
  threadId: string,
  { paneId, tabId }: PaneAddress,
): void {
  const { fullscreenPane } = store.state
  const go = () => {
    store.focusPane(tabId, paneId)
    if (fullscreenPane && !store.state.fullscreenPane) store.togglePaneFullscreen(tabId, paneId)
    store.requestPaneFocus(paneId)
  }
  // Nobody expects what they see to give way to another tab because they have answered there.
  const isNear = () => store.state.activeTabId === tabId
  const way = { threadId, isNear, go }
  wayBack = way
  let hasArrived = false
  // Who turns to something else on the way has left for good.
  const follow = ({ target }: FocusEvent) => {
    const isOnRequest = target instanceof Element && target.closest(REQUEST) !== null
    hasArrived ||= isOnRequest
    if (wayBack === way && (isOnRequest || !hasArrived)) return
    if (wayBack === way) wayBack = null
    document.removeEventListener('focusin', follow)
  }
  document.addEventListener('focusin', follow)
}
/** How to go on where the person was before they answered the thread, once. */
export function takeWayBack(threadId: string | undefined): (() => void) | null {
  const way = wayBack?.threadId === threadId ? wayBack : null
  if (way) wayBack = null
  return way?.isNear() ? way.go : null
}

/** For a key that may have led to another request than the one that was meant: what answers it is heard only after a moment. */
export function ignoreAnswersUntilRead(): void {
  const hear = (event: KeyboardEvent) => {
    const isOnRequest = event.target instanceof Element && event.target.closest(REQUEST) !== null
    if (!isOnRequest || isEditableElement(event.target) || !/^[\d ]$|^Enter$/.test(event.key)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // Who goes back to their work at once would believe it answered.
    useToastQueue().add({
      id: 'unread-request',
      title: 'Too soon to answer',
      description: 'The request had only just come into view. Press the key again to answer it.',
    })
  }
  addEventListener('keydown', hear, { capture: true })
  setTimeout(() => removeEventListener('keydown', hear, { capture: true }), READING_MS)
}
