import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { state } from '@/store/app/state.ts'

/** The inbox shows a thread beside its list, whose keys are in use. */
const ONLY_SHOWN = '[data-only-shown]'
const THREAD = '[data-ai-thread-surface]'

const hasDraft = (threadId: string | undefined): boolean =>
  !!threadId && !!state.aiSessions[aiThreadSessionKey(threadId)]?.composer?.text.trim()

/** The thread in which the last field stood that had the keyboard. */
let writtenIn: string | undefined
globalThis.document?.addEventListener('focusin', ({ target }) => {
  if (!isEditableElement(target)) return
  writtenIn = (target as Element).closest<HTMLElement>(THREAD)?.dataset.threadId
})
/** A half-written message that was left last goes on wherever its thread comes into sight, as when the inbox closes over it. */
export const isLeftSentence = (threadId: string): boolean => writtenIn === threadId && hasDraft(threadId)

/**
 * For a request that has come by itself: it takes the focus from nothing, from its own pane or from the transcript, but not from
 * a field or button, nor where a message is half written: the next key would count as an answer.
 */
export function focusAiPaneScope(element: HTMLElement): boolean {
  const holder = document.activeElement
  const pane = element.closest('[data-shortcut-scope="aiPane"]')
  const isFree =
    isPageLevelTarget(holder) ||
    holder === pane ||
    (holder!.matches('[data-ai-transcript]') && pane?.contains(holder))
  if (!isFree || element.closest(ONLY_SHOWN)) return false
  if (hasDraft(element.closest<HTMLElement>(THREAD)?.dataset.threadId)) return false
  element.focus({ preventScroll: true })
  return document.activeElement === element
}
