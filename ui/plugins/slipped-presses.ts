/** Distance in pixels by which the pointer may slip during a press. Browsers start a drag after 3 already. */
const LONGEST_SLIP = 16

/**
 * Turns a drag that ends where it began into a click. Hands that tremble move the pointer during a press. On a row or tab that
 * can be dragged, the browser would then start a drag, and there would be no click.
 */
export function clickAfterSlips(): void {
  /** The event that started the drag, until the pointer has moved further than a slip. */
  let press: DragEvent | null = null
  function isSlip({ clientX, clientY }: DragEvent): boolean {
    if (press && Math.hypot(clientX - press.clientX, clientY - press.clientY) > LONGEST_SLIP) press = null
    return press !== null && !press.defaultPrevented
  }
  addEventListener('dragstart', event => (press = event), { capture: true })
  // Otherwise, a slip across the edge of a row would change the order of the list, and one on selected text would move that text.
  function refuseDrop(event: DragEvent): void {
    if (!isSlip(event)) return
    event.stopImmediatePropagation()
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  }
  for (const name of ['dragenter', 'dragover'] as const) addEventListener(name, refuseDrop, { capture: true })
  // Not captured, so that the elements have finished the drag before they are clicked.
  addEventListener('dragend', event => {
    if (!isSlip(event)) return
    const { clientX, clientY } = press!
    const pressed = document.elementFromPoint(clientX, clientY)
    if ((event.target as Node).contains(pressed)) pressed?.dispatchEvent(new MouseEvent('click', press!))
    press = null
  })
}
