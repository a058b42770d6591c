import type { App } from 'vue'

const FRAME = '.modal-focus-frame'
const REVEAL_MS = 500

interface Point {
  x: number
  y: number
}

/**
 * Returns the point from which a dialog's frame appears, in percent of the dialog's size. It lies in the direction of the
 * pointer, and at most slightly outside of the dialog.
 */
function focusRevealOrigin(
  pointer: Point,
  { left, top, width, height }: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>,
): Point {
  if (width <= 0 || height <= 0) return { x: 50, y: 50 }
  const dx = pointer.x - left - width / 2
  const dy = pointer.y - top - height / 2
  const distance = Math.hypot(dx, dy)
  if (!distance) return { x: 50, y: 50 }
  const toEdge = Math.min(width / 2 / Math.abs(dx), height / 2 / Math.abs(dy))
  const scale = Math.min(1, toEdge + 12 / distance)
  return { x: 50 + ((dx * scale) / width) * 100, y: 50 + ((dy * scale) / height) * 100 }
}

/** Lets a dialog's frame appear from the given point. Returns a function that stops the animation. */
function animateFocusBorderReveal(element: HTMLElement, { x, y }: Point): () => void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return () => {}
  element.style.setProperty('--focus-border-reveal-origin', `${x}% ${y}%`)
  element.dataset.focusBorderRevealing = ''
  const frames = { '--focus-border-reveal-radius': ['0%', '135%'] } as unknown as PropertyIndexedKeyframes
  const animation = element.animate(frames, { duration: REVEAL_MS, pseudoElement: '::after' })
  function end(): void {
    animation.cancel()
    delete element.dataset.focusBorderRevealing
    element.style.removeProperty('--focus-border-reveal-origin')
  }
  animation.onfinish = end
  return end
}

/** Lets the frame of each dialog appear from the pointer's position. That shows which element has opened the dialog. */
export function modalFocusFrameRevealPlugin(app: App): void {
  let pointer: Point | null = null
  const running = new Map<HTMLElement, () => void>()
  function handle(element: HTMLElement): void {
    const isOpen = element.dataset.state === 'open' && element.isConnected
    if (!isOpen) {
      running.get(element)?.()
      running.delete(element)
    } else if (!running.has(element)) {
      const origin = pointer && focusRevealOrigin(pointer, element.getBoundingClientRect())
      running.set(element, animateFocusBorderReveal(element, origin ?? { x: 50, y: 50 }))
    }
  }
  // Only direct children of the body are observed, because dialogs are among them. Observing the panes would be slow, as
  // terminals change constantly.
  const states = new MutationObserver(changes =>
    changes.forEach(({ target }) => handle(target as HTMLElement)),
  )
  const dialogs = new MutationObserver(changes => {
    for (const element of running.keys()) if (!element.isConnected) handle(element)
    for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (!(node instanceof HTMLElement)) continue
      const frames = node.matches(FRAME) ? [node] : node.querySelectorAll<HTMLElement>(FRAME)
      for (const frame of frames) {
        states.observe(frame, { attributeFilter: ['data-state'] })
        handle(frame)
      }
    }
  })
  dialogs.observe(document.body, { childList: true })
  const events = new AbortController()
  for (const name of ['pointermove', 'pointerdown'] as const)
    document.addEventListener(
      name,
      ({ clientX: x, clientY: y, pointerType }) => {
        if (pointerType === 'mouse') pointer = { x, y }
      },
      { capture: true, passive: true, signal: events.signal },
    )
  app.onUnmount(() => {
    dialogs.disconnect()
    states.disconnect()
    events.abort()
    for (const end of running.values()) end()
  })
}
