import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { findScrollContainer } from './scroll-container.ts'

export interface ScrollIntentHandlers {
  /** A person scrolls or is about to; `unpins` when it leads upwards, `isMove` when only the pointer moves. */
  onIntent: (unpins?: boolean, isMove?: boolean) => void
  /** `onBar`: it was pressed on the scroll bar. */
  onPointerActive: (active: boolean, onBar?: boolean) => void
  onTouchActive: (active: boolean) => void
  /** The mouse is on something that what grows above would push from under it. */
  onHold: (held: Element) => void
  onScroll: () => void
  /** Somebody presses what folds and unfolds something. */
  onFold: (control: Element) => void
  /** The key that leads to the end. What lies on the way has its size only once it is seen. */
  onEndKey: () => void
}
const FOLDS = '[aria-expanded]:not([aria-haspopup])'
/** Marks what stands below the growing end and is there to be pressed. */
const HELD = '[data-held-under-pointer]'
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
  const { onEndKey, onFold, onHold, onIntent, onPointerActive, onScroll, onTouchActive } = handlers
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
  const findHeld = ({ target, pointerType }: PointerEvent) =>
    pointerType === 'mouse' && target instanceof Element ? target.closest(HELD) : null
  listen(['pointerdown'], event => {
    const { offsetX, target } = event
    if (findHeld(event)) return
    onPointerActive(true, target === scroller && offsetX >= scroller.clientWidth)
    onIntent()
  })
  listen(['pointermove'], event => {
    const held = findHeld(event)
    if (held) onHold(held)
    else onIntent(false, true)
  })
  listen(['click'], ({ target }) => {
    const control = (target as Element).closest(FOLDS)
    if (control) onFold(control)
  })
  // Whoever selects text often lets go outside.
  for (const name of ['pointerup', 'pointercancel'])
    addEventListener(name, () => onPointerActive(false), { signal, capture: true })
  listen(['touchstart'], () => (onTouchActive(true), onIntent()), passive)
  listen(['touchmove'], () => onIntent(), passive)
  listen(['touchend', 'touchcancel'], () => onTouchActive(false))
  listen(['keydown'], event => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey, target } = event
    const unpins = KEYS.get(key)
    // In a text they move the caret.
    if (unpins === undefined || isEditableElement(target)) return
    onIntent(unpins)
    if (key !== 'End' || defaultPrevented || altKey || ctrlKey || metaKey || shiftKey) return
    if (findScrollContainer(target as Element) !== scroller) return
    event.preventDefault()
    onEndKey()
  })
  return () => controller.abort()
}
