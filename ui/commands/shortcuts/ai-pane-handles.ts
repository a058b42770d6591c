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

/** What the thread in a pane does for a command. Each answers whether there was anything to do. */
export type AiPaneController = Record<(typeof aiPaneShortcutActions)[number], ShortcutHandler>
export const useAiPaneRegistry = createKeyedRegistry<AiPaneController>()

/** In place of a pane's id, for the thread that stands beside the panes. */
export const AI_RAIL_KEY = 'rail'
export function isAiRailThreadFocused(): boolean {
  return !!document.activeElement?.closest('[data-ai-thread-surface="rail"]')
}

const listRequestsInSight = () =>
  [...document.querySelectorAll<HTMLElement>('[data-shortcut-scope="aiPendingInput"]')].filter(
    isRequestInSight,
  )
/** What an agent asks, in any pane that the person sees now: any of them, or that of one thread. */
export const findRequestInSight = (threadId?: string): HTMLElement | undefined =>
  listRequestsInSight().find(
    request => !threadId || request.closest<HTMLElement>('[data-thread-id]')?.dataset.threadId === threadId,
  )
export const isSeenAsking = (threadId: string): boolean => findRequestInSight(threadId) !== undefined
/** Not behind the inbox, a glance or a pane that fills the window. A low pane shows only a part of it. */
export function isRequestInSight(request: HTMLElement): boolean {
  const { bottom, left, top, width } = request.getBoundingClientRect()
  return [top + 4, (top + bottom) / 2, bottom - 4].some(y =>
    request.contains(document.elementFromPoint(left + width / 2, y)),
  )
}
