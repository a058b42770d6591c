/** Whether the element is an onboarding hint. Hints neither take the focus nor handle Escape. */
const isHint = (layer: Element) => layer.querySelector('[data-onboarding-hint]') !== null

/** Whether a menu, popover or dialog is open. Escape closes it before anything else. Tooltips don't count. */
export function hasOpenLayer(): boolean {
  return [...document.querySelectorAll('[data-dismissable-layer]')].some(
    layer =>
      !layer.querySelector('[role="tooltip"]') && layer.getAttribute('role') !== 'tooltip' && !isHint(layer),
  )
}
/** Whether a dialog or popover is open, except onboarding hints. */
export const hasOpenDialog = (): boolean =>
  [...document.querySelectorAll('[role="dialog"][data-state="open"], [role="alertdialog"]')].some(
    dialog => !isHint(dialog),
  )
