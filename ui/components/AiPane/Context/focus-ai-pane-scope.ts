import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'

const PANE = '[data-shortcut-scope="aiPane"]'

/** What stands here was only shown to the person, who goes on somewhere else. */
const ONLY_SHOWN = '[data-only-shown]'

/** Who came there by key is about to press it. */
const REACHED = ':is(button, a, [role="button"]):focus-visible'

/** Takes the keyboard, but never from where a person types or works elsewhere. */
export function focusAiPaneScope(element: HTMLElement, target: HTMLElement = element): boolean {
  if (element.closest(ONLY_SHOWN)) return false
  const active = document.activeElement
  const pane = element.closest(PANE)
  const isInTranscript =
    !!active?.closest('[data-ai-transcript]') &&
    pane !== null &&
    pane.contains(active) &&
    !isEditableElement(active) &&
    !active.matches(REACHED)
  if (!isPageLevelTarget(active) && active !== pane && !isInTranscript) return false
  target.focus({ preventScroll: true })
  return document.activeElement === target
}
