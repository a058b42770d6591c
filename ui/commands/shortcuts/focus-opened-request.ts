import { nextTick } from 'vue'
import type { Velmora } from '@/store/store-slices.ts'
import { useAiPaneRegistry } from './ai-pane-handles.ts'

const ATTEMPTS = 20
const PAUSE_MS = 50

function focusInRail(): boolean {
  const request = document.querySelector<HTMLElement>(
    '[data-ai-thread-surface="rail"] [data-shortcut-scope="aiPendingInput"]',
  )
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
