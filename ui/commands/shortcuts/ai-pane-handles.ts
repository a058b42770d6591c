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

/** Commands that the AI thread of a pane handles. Handlers return false if there is nothing to do. */
export type AiPaneController = Record<(typeof aiPaneShortcutActions)[number], ShortcutHandler>
export const useAiPaneRegistry = createKeyedRegistry<AiPaneController>()

/** Registry key of the assistant's thread, which is in no pane. */
export const AI_RAIL_KEY = 'rail'
export function isAiRailThreadFocused(): boolean {
  return !!document.activeElement?.closest('[data-ai-thread-surface="rail"]')
}

const listRequestsInSight = () =>
  [...document.querySelectorAll<HTMLElement>('[data-shortcut-scope="aiPendingInput"]')].filter(
    isRequestInSight,
  )
/** The visible request of an agent (permission, plan or question): that of the given thread, or any. */
export const findRequestInSight = (threadId?: string): HTMLElement | undefined =>
  listRequestsInSight().find(
    request => !threadId || request.closest<HTMLElement>('[data-thread-id]')?.dataset.threadId === threadId,
  )
export const isSeenAsking = (threadId: string): boolean => findRequestInSight(threadId) !== undefined
/**
 * Whether a request is really visible, not covered by the inbox, a glance or a full-screen pane. Checks three points, as a low
 * pane shows only a part of it.
 */
export function isRequestInSight(request: HTMLElement): boolean {
  const { bottom, left, top, width } = request.getBoundingClientRect()
  return [top + 4, (top + bottom) / 2, bottom - 4].some(y =>
    request.contains(document.elementFromPoint(left + width / 2, y)),
  )
}
