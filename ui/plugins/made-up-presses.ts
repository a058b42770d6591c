/**
 * Stops an event that the UI library creates itself. When a select is opened by key, the library simulates a press of the
 * pointer. A context menu around the select would take it for a long press, and open as well.
 */
export function containMadeUpPresses(): void {
  const stop = (event: Event) => event.stopPropagation()
  addEventListener(
    'pointerdown',
    ({ isTrusted, pointerType, target }) => {
      if (!isTrusted && !pointerType) target?.addEventListener('pointerdown', stop, { once: true })
    },
    { capture: true },
  )
}
