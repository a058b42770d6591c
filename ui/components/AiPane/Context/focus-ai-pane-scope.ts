import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { hasJustCome } from '@/components/Common/comes-by-itself.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { state } from '@/store/app/state.ts'

/** Marks the preview of a thread in the inbox. It must not take the focus from the list beside it. */
const ONLY_SHOWN = '[data-only-shown]'
const THREAD = '[data-ai-thread-surface]'

const hasDraft = (threadId: string | undefined): boolean =>
  !!threadId && !!state.aiSessions[aiThreadSessionKey(threadId)]?.composer?.text.trim()

/** Id of the thread with the last focused text field. */
let lastTypedIn: string | undefined
/** The request that has the focus without the person having moved it there. */
let focusedUnasked: Element | null = null
globalThis.document?.addEventListener('focusin', ({ target }) => {
  focusedUnasked = null
  if (!isEditableElement(target)) return
  lastTypedIn = (target as Element).closest<HTMLElement>(THREAD)?.dataset.threadId
})
/** Whether the person was typing in this thread last and hasn't sent the text. */
export const hasInterruptedDraft = (threadId: string): boolean =>
  lastTypedIn === threadId && hasDraft(threadId)

/**
 * Focuses a request that has just appeared, if the focus is on the page, the request's pane or its transcript. Fields, buttons
 * and prompts with a draft keep the focus, or the next key would answer the request.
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
  if (document.activeElement !== element) return false
  focusedUnasked = element
  return true
}
/** Whether a request has just appeared and taken the focus. It then ignores keys as long as it ignores clicks. */
export const hasJustTakenFocus = (request: Element): boolean =>
  request === focusedUnasked && hasJustCome(request)
