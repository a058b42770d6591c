/**
 * Clicks the element at a point with synthetic events, and also does what the browser would do for a real click. A real click
 * would move the focus into the page, and the person's next keys with it. Runs in the page, so it can't use anything from
 * outside.
 */
export function pressInPage(x: number, y: number): void {
  let root: Document | ShadowRoot = document
  let target = root.elementFromPoint(x, y)
  while (target?.shadowRoot && target.shadowRoot !== root) {
    root = target.shadowRoot
    target = root.elementFromPoint(x, y) ?? target
  }
  if (!target || target.closest('button, input, select, textarea')?.matches(':disabled')) return
  function send(type: string, buttons: number): boolean {
    const init = {
      bubbles: true,
      cancelable: true,
      composed: true,
      view: window,
      detail: type.startsWith('pointer') ? 0 : 1,
      clientX: x,
      clientY: y,
      buttons,
    }
    const event = type.startsWith('pointer')
      ? new PointerEvent(type, { ...init, pointerId: 1, pointerType: 'mouse', isPrimary: true })
      : new MouseEvent(type, init)
    return target!.dispatchEvent(event)
  }
  for (const type of ['pointerover', 'mouseover', 'pointermove', 'mousemove']) send(type, 0)
  // If the page cancels pointerdown, it gets no mouse events; if it cancels mousedown, the focus doesn't move.
  const hasMouse = send('pointerdown', 1)
  if (!hasMouse || send('mousedown', 1)) {
    const focusable = target.closest<HTMLElement>(
      'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"]',
    )
    if (focusable) focusable.focus({ preventScroll: true })
    else (document.activeElement as HTMLElement | null)?.blur()
  }
  send('pointerup', 0)
  if (hasMouse) send('mouseup', 0)
  send('click', 0)
}
