/** Whether a menu, popover or dialog is open, which Escape closes first. Tooltips don't count. */
export function hasOpenLayer(): boolean {
  return [...document.querySelectorAll('[data-dismissable-layer]')].some(
    layer => !layer.querySelector('[role="tooltip"]') && layer.getAttribute('role') !== 'tooltip',
  )
}
