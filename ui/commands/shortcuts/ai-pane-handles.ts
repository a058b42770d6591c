import { findPaneAddress } from '@/model/workspace/tabs/tab-lookup.ts'
import { useVelmora } from '@/store/useVelmora.ts'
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
export type AiPaneController = Record<(typeof aiPaneShortcutActions)[number], () => boolean>
export const useAiPaneRegistry = createKeyedRegistry<AiPaneController>()

/** In place of a pane's id, for the thread that stands beside the panes. */
export const AI_RAIL_KEY = 'rail'
export function isAiRailThreadFocused(): boolean {
  return !!document.activeElement?.closest('[data-ai-thread-surface="rail"]')
}

/** Gives the keyboard to what may be in another pane, which is then the one in use. */
export function goToPlace(place: HTMLElement): void {
  const { focusPane, state } = useVelmora()
  const address = findPaneAddress(state, place.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId ?? '')
  // The inbox only shows a pane, and would close.
  if (address && !place.closest('[data-inbox-overlay]'))
    focusPane(address.tabId, address.paneId, { keepKeyboard: true })
  place.focus({ preventScroll: true })
}

/** What an agent asks, in any pane that the person sees now. */
export function findRequestInSight(): HTMLElement | undefined {
  const requests = document.querySelectorAll<HTMLElement>('[data-shortcut-scope="aiPendingInput"]')
  return [...requests].find(isRequestInSight)
}
/** Not behind the inbox, a glance or a pane that fills the window. */
export function isRequestInSight(request: HTMLElement): boolean {
  const { left, top, width } = request.getBoundingClientRect()
  return request.contains(document.elementFromPoint(left + width / 2, top + 4))
}
