import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'

/** What stands here was only shown to the person, who goes on somewhere else. */
const ONLY_SHOWN = '[data-only-shown]'

/**
 * Takes the keyboard if nobody has it. Who reads the conversation may be about to write or to press something, and a request
 * that took it from them would get that for an answer.
 */
export function focusAiPaneScope(element: HTMLElement): boolean {
  if (element.closest(ONLY_SHOWN) || !isPageLevelTarget(document.activeElement)) return false
  element.focus({ preventScroll: true })
  return document.activeElement === element
}
