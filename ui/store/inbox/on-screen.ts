import { isAiSessionView } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { newestKeyOfOccurrence } from '@/model/inbox/script-items.ts'
import type { Velmora } from '../store-slices.ts'

/** Whether what an item is about can be seen in the workspace or beside it. */
export function isInboxItemOnScreen(
  store: Velmora,
  { kind, occurrence, source }: Pick<InboxItem, 'kind' | 'occurrence' | 'source'>,
): boolean {
  const { state } = store
  function hasCalled(caller: string, threadId: string): boolean {
    const session = state.aiSessions[aiThreadSessionKey(caller)]
    return isAiSessionView(session) && session.agentRuns.some(run => run.threadId === threadId)
  }
  if (source.kind === 'ai') {
    const { threadId, view } = state.aiRail
    const isInRail = view === 'thread' && threadId === source.threadId && store.isRailViewShown('ai')
    const visible = store.visibleAiThreadIds.value
    if (isInRail || visible.has(source.threadId)) return true
    // What an agent reports stands in the thread that called it.
    return kind === 'aiCompletion' && [...visible].some(id => hasCalled(id, source.threadId))
  }
  if (source.kind !== 'script') return false
  // All terminals of a place share one item.
  const panes = store.getOpenPanesForScript(newestKeyOfOccurrence(occurrence) ?? source.leafId)
  return panes.some(
    ({ paneId, tabId }) => tabId === state.activeTabId && store.visiblePaneIds.value.has(paneId),
  )
}
