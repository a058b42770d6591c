import { isEditableElement, isPageLevelTarget } from './scope-resolution.ts'
import { state } from '@/store/app/state.ts'

/** A web page belongs to its pane, though it only lies over it. */
export function isInPane(holder: Element | null, paneId: string): boolean {
  const place = holder?.closest<HTMLElement>('[data-pane-id], [data-guest-of-pane]')
  return (place?.dataset.guestOfPane ?? place?.dataset.paneId) === paneId
}
const IN_FRONT =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"]):not([inert], [data-glance-host], [data-pane-overlay-type])'
/** What had the keyboard when a pane was last asked to take it. */
let askedFrom: Element | null = null
export const noteAsking = (): void => void (askedFrom = document.activeElement)
/**
 * Whether a pane, or what it shows, that is there only now may take the keyboard: when it was asked for last, and nobody writes
 * elsewhere.
 */
export function mayTakeKeyboard(paneId: string): boolean {
  const holder = document.activeElement
  if (isPageLevelTarget(holder) || holder!.matches('[data-landing]')) return true
  const isOwn = isInPane(holder, paneId)
  // The hidden field of a terminal gives way to what is written around it.
  if (isOwn) return !isEditableElement(holder) || !!holder!.closest('.xterm')
  if (state.paneFocusRequest?.paneId !== paneId) return false
  return holder === askedFrom || !(isEditableElement(holder) || holder!.closest(IN_FRONT))
}
