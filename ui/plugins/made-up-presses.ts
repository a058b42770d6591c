/**
 * The UI library opens a select by key with a synthetic pointerdown event. It must not bubble: a surrounding context menu would
 * take it for a long press and open as well.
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
