import { isAiSessionView } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { newestKeyOfOccurrence } from '@/model/inbox/script-items.ts'
import type { Velmora } from '../store-slices.ts'

/** Whether the user sees the thread, terminal or pull request that the item is about. */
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
    // If one agent has called another, the thread of the first also shows the result of the second.
    return kind === 'aiCompletion' && [...visible].some(id => hasCalled(id, source.threadId))
  }
  if (source.kind !== 'script') return false
  // All terminals in the same folder share one item. The item is visible if any of their panes is.
  const panes = store.getOpenPanesForScript(newestKeyOfOccurrence(occurrence) ?? source.leafId)
  return panes.some(
    ({ paneId, tabId }) => tabId === state.activeTabId && store.visiblePaneIds.value.has(paneId),
  )
}
