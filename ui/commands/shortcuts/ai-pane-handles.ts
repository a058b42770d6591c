import type { ShortcutHandler } from './command-offer.ts'
import { createKeyedRegistry } from './registries.ts'

export const aiPaneShortcutActions = [
  'acceptAiNextStep',
  'clearAiConversation',
  'closeAiThreadTab',
  'copyLastAiResponse',
  'cycleAiMode',
  'cycleAiReasoningEffort',
  'cycleAiSpeed',
  'focusAiPendingInput',
  'focusAiPrompt',
  'jumpToLatestAiOutput',
  'markAiThreadRead',
  'nextAiSubagent',
  'nextAiTurn',
  'previousAiSubagent',
  'previousAiTurn',
  'renameAiThread',
  'retryAiTurn',
  'revertAiLastTurnFiles',
  'stopSelectedAiSubagent',
  'toggleAiExtendedContext',
  'toggleAiSubagentPane',
] as const

/** Handlers of a pane's AI thread, one for each command. They return false if there is nothing to do. */
export type AiPaneController = Record<(typeof aiPaneShortcutActions)[number], ShortcutHandler>
export const useAiPaneRegistry = createKeyedRegistry<AiPaneController>()

/** Key under which the assistant's thread is registered, because it is in no pane. */
export const AI_RAIL_KEY = 'rail'
export function isAiRailThreadFocused(): boolean {
  return !!document.activeElement?.closest('[data-ai-thread-surface="rail"]')
}

const listRequestsInSight = () =>
  [...document.querySelectorAll<HTMLElement>('[data-shortcut-scope="aiPendingInput"]')].filter(
    isRequestInSight,
  )
/** Returns the element of an agent's visible request, such as a question or an approval. With `threadId`, only of that thread. */
export const findRequestInSight = (threadId?: string): HTMLElement | undefined =>
  listRequestsInSight().find(
    request => !threadId || request.closest<HTMLElement>('[data-thread-id]')?.dataset.threadId === threadId,
  )
export const isSeenAsking = (threadId: string): boolean => findRequestInSight(threadId) !== undefined
/**
 * Whether the user really sees a request. It may be covered by the inbox, a full-screen pane or another pane above it. Three
 * points are checked, because a low pane only shows a part of it.
 */
export function isRequestInSight(request: HTMLElement): boolean {
  const { bottom, left, top, width } = request.getBoundingClientRect()
  // A new request ignores the pointer for half a second, and `elementFromPoint` skips elements that do.
  request.style.setProperty('pointer-events', 'auto', 'important')
  const isHit = [top + 4, (top + bottom) / 2, bottom - 4].some(y =>
    request.contains(document.elementFromPoint(left + width / 2, y)),
  )
  request.style.removeProperty('pointer-events')
  return isHit
}
