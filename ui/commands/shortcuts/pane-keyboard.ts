import { state } from '@/store/app/state.ts'
import { isEditableElement, isPageLevelTarget } from './scope-resolution.ts'

/** Whether an element belongs to a pane. The frame of a web page does, though it lies over the pane and not in it. */
export function isInPane(element: Element | null, paneId: string): boolean {
  const pane = element?.closest<HTMLElement>('[data-pane-id], [data-guest-of-pane]')
  return (pane?.dataset.guestOfPane ?? pane?.dataset.paneId) === paneId
}

/** Dialogs and menus that cover the panes. A glance and a pane's overlay are panes themselves. */
const COVERS =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"]):not([inert], [data-glance-host], [data-pane-overlay-type])'
/** What had the focus as a pane was last asked to take it. */
let focusedAtRequest: Element | null = null
export function noteFocusRequest(): void {
  focusedAtRequest = document.activeElement
}

/**
 * Whether a pane or a field in it that has just finished loading may take the focus: only if that pane was asked for last, and
 * nobody has begun to write elsewhere since.
 */
export function mayTakeKeyboard(paneId: string): boolean {
  const focused = document.activeElement
  if (isPageLevelTarget(focused) || focused!.matches('[data-landing]')) return true
  // The hidden input of a terminal gives way to the command line below it.
  if (isInPane(focused, paneId)) return !isEditableElement(focused) || focused!.closest('.xterm') !== null
  if (state.paneFocusRequest?.paneId !== paneId) return false
  return focused === focusedAtRequest || !(isEditableElement(focused) || focused!.closest(COVERS))
}
