import { isPlainRecord } from '@shared/value-coercers.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { threadIdOfInboxKey } from '@/model/ai/session-keys.ts'
import { resolveAiThreadEntry } from '@/model/ai/thread-entries.ts'
import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'
import type { Velmora } from '../store-slices.ts'
import { requestPaneReveal } from '../workspace/pane-reveal.ts'
import { requestThreadItemFocus } from './thread-item-focus.ts'

/** Who clicks a notification gets to the thread that it came from, and to what is asked there. */
export function followNotificationClicks(
  state: AppState,
  { openAiThreadFromHistory }: Pick<Velmora, 'openAiThreadFromHistory'>,
): void {
  if (!hasBackend()) return
  getActivePlatformAdapter().notification.onClick(async target => {
    const { inboxKey, requestId } = isPlainRecord(target) ? target : {}
    const threadId = typeof inboxKey === 'string' ? threadIdOfInboxKey(inboxKey) : null
    const entry = threadId && resolveAiThreadEntry(state, threadId)
    if (!entry) return
    if (typeof requestId === 'string') requestThreadItemFocus(state, threadId, requestId)
    const shown = await openAiThreadFromHistory(entry)
    if (shown && typeof requestId !== 'string') requestPaneReveal(state, shown.paneId, 'lastTurn')
  })
}
