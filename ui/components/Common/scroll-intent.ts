import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { findScrollContainer } from './scroll-container.ts'

export interface ScrollIntentHandlers {
  /** The person scrolls or is about to. `unpins` means upwards, away from the end. `isMove` means that only the pointer moves. */
  onIntent: (unpins?: boolean, isMove?: boolean) => void
  /** The mouse button was pressed or released. `onBar` means that it was pressed on the scroll bar. */
  onPointerActive: (active: boolean, onBar?: boolean) => void
  onTouchActive: (active: boolean) => void
  /** The pointer is over a button that would be pushed away if the text above it grew. */
  onHold: (held: Element) => void
  onScroll: () => void
  /** A control that expands or collapses something was clicked. */
  onFold: (control: Element) => void
  /**
   * The End key was pressed. The browser's own scrolling isn't enough, as the height changes while the last part is being
   * rendered.
   */
  onEndKey: () => void
}
const FOLDS = '[aria-expanded]:not([aria-haspopup])'
/** Marks buttons below a growing text. They must stay under the pointer. */
const HELD = '[data-held-under-pointer]'
const KEYS = new Map([
  ['ArrowDown', false],
  ['ArrowUp', true],
  ['End', false],
  ['Home', true],
  ['PageDown', false],
  ['PageUp', true],
  [' ', false],
  // Tab also scrolls, to the element that gets the focus.
  ['Tab', false],
])

/** Detects scrolling by the person, as opposed to growing content. Returns a function that removes the listeners. */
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
  // Listen on the window: when text is being selected, the mouse button is often released outside the scrolling element.
  for (const name of ['pointerup', 'pointercancel'])
    addEventListener(name, () => onPointerActive(false), { signal, capture: true })
  listen(['touchstart'], () => (onTouchActive(true), onIntent()), passive)
  listen(['touchmove'], () => onIntent(), passive)
  listen(['touchend', 'touchcancel'], () => onTouchActive(false))
  listen(['keydown'], event => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey, target } = event
    const unpins = KEYS.get(key)
    // In a text field these keys move the caret.
    if (unpins === undefined || isEditableElement(target)) return
    onIntent(unpins)
    if (key !== 'End' || defaultPrevented || altKey || ctrlKey || metaKey || shiftKey) return
    if (findScrollContainer(target as Element) !== scroller) return
    event.preventDefault()
    onEndKey()
  })
  return () => controller.abort()
}
