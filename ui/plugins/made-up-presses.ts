/**
 * The kit opens a list by key with a made-up press on its button. Nothing around the button may hear it: a menu there takes
 * it for a finger that is never lifted, and opens as well.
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
