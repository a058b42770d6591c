import { state } from '@/store/app/state.ts'
import { isEditableElement, isPageLevelTarget } from './scope-resolution.ts'

/** Whether an element belongs to a pane. A web page is elsewhere in the document, so it names its pane in an attribute. */
export function isInPane(element: Element | null, paneId: string): boolean {
  const pane = element?.closest<HTMLElement>('[data-pane-id], [data-guest-of-pane]')
  return (pane?.dataset.guestOfPane ?? pane?.dataset.paneId) === paneId
}

/** Dialogs and menus that cover the panes. Panes that are shown above others don't count. */
const COVERS =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"]):not([inert], [data-glance-host], [data-pane-overlay-type])'
/** Focused element when a pane was last asked to take the focus. */
let focusedAtRequest: Element | null = null
export function noteFocusRequest(): void {
  focusedAtRequest = document.activeElement
}

/**
 * Whether a pane may take the focus once it has finished loading. It may if it was activated last, and if the person hasn't
 * started typing elsewhere.
 */
export function mayTakeKeyboard(paneId: string): boolean {
  const focused = document.activeElement
  if (isPageLevelTarget(focused) || focused!.matches('[data-landing]')) return true
  // A text field in the same pane keeps the focus, because the person may be typing there. The hidden field in which a terminal
  // receives keys doesn't: the pane's visible field for commands loads later and takes the focus over.
  if (isInPane(focused, paneId)) return !isEditableElement(focused) || focused!.closest('.xterm') !== null
  if (state.paneFocusRequest?.paneId !== paneId) return false
  return focused === focusedAtRequest || !(isEditableElement(focused) || focused!.closest(COVERS))
}
