import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

export interface ScrollIntentHandlers {
  /** A person scrolls or is about to; `unpins` when it leads upwards. */
  onIntent: (unpins?: boolean) => void
  /** `onBar`: it was pressed on the scroll bar. */
  onPointerActive: (active: boolean, onBar?: boolean) => void
  onTouchActive: (active: boolean) => void
  onScroll: () => void
}
const KEYS = new Map([
  ['ArrowDown', false],
  ['ArrowUp', true],
  ['End', false],
  ['Home', true],
  ['PageDown', false],
  ['PageUp', true],
  [' ', false],
  // The page scrolls to what it reaches.
  ['Tab', false],
])

/** Tells a person's scrolling from what grows by itself; the answer ends it. */
export function bindScrollIntentListeners(scroller: HTMLElement, handlers: ScrollIntentHandlers): () => void {
  const { onIntent, onPointerActive, onScroll, onTouchActive } = handlers
  const controller = new AbortController()
  const { signal } = controller
  const listen = <K extends keyof HTMLElementEventMap>(
    names: readonly K[],
    handler: (event: HTMLElementEventMap[K]) => void,
    options: AddEventListenerOptions = {},
  ) => {
    for (const name of names) scroller.addEventListener(name, handler, { signal, ...options })
  }
  const passive = { passive: true }
  listen(['scroll'], onScroll, passive)
  listen(['wheel'], ({ deltaY }) => onIntent(deltaY < 0), { passive: true, capture: true })
  listen(['pointerdown'], ({ offsetX, target }) => {
    onPointerActive(true, target === scroller && offsetX >= scroller.clientWidth)
    onIntent()
  })
  listen(['pointermove'], () => onIntent())
  // Whoever selects text often lets go outside.
  for (const name of ['pointerup', 'pointercancel'])
    addEventListener(name, () => onPointerActive(false), { signal, capture: true })
  listen(['touchstart'], () => (onTouchActive(true), onIntent()), passive)
  listen(['touchmove'], () => onIntent(), passive)
  listen(['touchend', 'touchcancel'], () => onTouchActive(false))
  listen(['keydown'], ({ key, target }) => {
    const unpins = KEYS.get(key)
    // In a text they move the caret.
    if (unpins !== undefined && !isEditableElement(target)) onIntent(unpins)
  })
  return () => controller.abort()
}
