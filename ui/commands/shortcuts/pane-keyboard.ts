import { state } from '@/store/app/state.ts'
import { isEditableElement, isPageLevelTarget } from './scope-resolution.ts'

/** Whether an element belongs to a pane. Web pages do by attribute, as their frame lies over the pane in the DOM. */
export function isInPane(element: Element | null, paneId: string): boolean {
  const pane = element?.closest<HTMLElement>('[data-pane-id], [data-guest-of-pane]')
  return (pane?.dataset.guestOfPane ?? pane?.dataset.paneId) === paneId
}

/** Dialogs and menus that cover the panes. Glances and overlays of panes are panes themselves. */
const COVERS =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"]):not([inert], [data-glance-host], [data-pane-overlay-type])'
/** The focused element when a pane was last asked to take the focus. */
let focusedAtRequest: Element | null = null
export function noteFocusRequest(): void {
  focusedAtRequest = document.activeElement
}

/**
 * Whether a pane, or a field in it, may take the focus when it has finished loading: only if it was the last pane to be focused
 * and the person hasn't started typing elsewhere.
 */
export function mayTakeKeyboard(paneId: string): boolean {
  const focused = document.activeElement
  if (isPageLevelTarget(focused) || focused!.matches('[data-landing]')) return true
  // The command input takes the focus from the terminal's hidden input.
  if (isInPane(focused, paneId)) return !isEditableElement(focused) || focused!.closest('.xterm') !== null
  if (state.paneFocusRequest?.paneId !== paneId) return false
  return focused === focusedAtRequest || !(isEditableElement(focused) || focused!.closest(COVERS))
}
