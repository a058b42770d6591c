import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { state } from '@/store/app/state.ts'

/** What stands here was only shown to the person, who goes on somewhere else. */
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
 * Takes the keyboard if nobody has it. Who reads the conversation may be about to write or to press something, and a request
 * that took it from them would get that for an answer. So would the rest of a sentence that stands half written below it.
 */
export function focusAiPaneScope(element: HTMLElement): boolean {
  if (element.closest(ONLY_SHOWN) || !isPageLevelTarget(document.activeElement)) return false
  if (hasDraft(element.closest<HTMLElement>(THREAD)?.dataset.threadId)) return false
  element.focus({ preventScroll: true })
  return document.activeElement === element
}
