/*
 * Lets a sideways wheel or trackpad swipe move between neighboring panels of the explorer. Wheel
 * events go to a recognizer, whose strokes move the rail directly through its style. When a stroke
 * ends, the rail either slides back or the neighbor is selected and slides into place. `stroke`,
 * `settling` and `isMoving` describe the current movement, and a change of panel, panel list or
 * width from outside ends it through `reset`.
 */
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import { useEventListener, useResizeObserver } from '@vueuse/core'
import { nextTick, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import {
  createWheelSwipeRecognizer,
  isSwipeFar,
  RELEASE_MS,
  type SwipeStroke,
  swipeOffset,
  type WheelAnswer,
} from '@/model/explorer/wheel-swipe.ts'

const SETTLE = { duration: 180, easing: 'cubic-bezier(.2,.8,.2,1)' }
/**
 * Wheel events may count in lines or pages, and these two values convert them to pixels.
 */
const LINE_PX = 16
const PAGE_PX = 800

/** Whether a sideways swipe may change the panel. An element that can scroll sideways itself does this first. */
function mayLeave(target: EventTarget | null, direction: 1 | -1): boolean {
  const scroller = target instanceof Element ? target.closest('[data-explorer-scroll-x]') : null
  if (!scroller) return true
  const { clientWidth, scrollLeft, scrollWidth } = scroller
  // One pixel of tolerance is needed because `scrollLeft` can be fractional. With a width of 200
  // and a content of 500, a position of 299.5 counts as the end, because 499.5 is at least 499.
  return direction > 0 ? scrollLeft + clientWidth >= scrollWidth - 1 : scrollLeft <= 0
}

export function useExplorerPanelScroller(options: {
  root: Readonly<Ref<HTMLElement | null>>
  rail: Readonly<Ref<HTMLElement | null>>
  panels: () => readonly ExplorerTreeId[]
  active: () => ExplorerTreeId
  /**
   * Must change the active panel before the next tick, or the change is taken for a foreign one
   * and ends the animation.
   */
  select: (panel: ExplorerTreeId) => void
}): {
  /** Panel's offset from the active one, in panel widths. Null while it is hidden. */
  placeOf: (panel: ExplorerTreeId) => number | null
} {
  const isMoving = shallowRef(false)
  const recognizer = createWheelSwipeRecognizer()
  // The panels and the width are fixed at the start of a stroke, so the whole gesture is measured
  // against the same layout.
  let stroke: { panels: readonly ExplorerTreeId[]; index: number; width: number; start: number } | null = null
  let settling: Animation | null = null
  // True while this code selects a panel, so that the watcher below doesn't reset the swipe that
  // caused the change.
  let isOwnChoice = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0

  const translation = (px: number) => `translate3d(${-px}px, 0, 0)`
  // Keeps at most one frame pending. Several wheel events before a frame draw only the last
  // offset.
  function paint(offset: number): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      if (options.rail.value) options.rail.value.style.transform = translation(offset)
    })
  }
  /** Stops the running animation, and returns its current offset. */
  function grab(): number {
    const rail = options.rail.value
    // Must be read before `cancel`, which removes the animated transform. The sign is turned
    // because an offset to the right moves the rail to the left.
    const offset = rail && settling ? -new DOMMatrix(getComputedStyle(rail).transform).m41 : 0
    settling?.cancel()
    settling = null
    return offset
  }
  function rest(): void {
    cancelAnimationFrame(frame)
    if (options.rail.value) options.rail.value.style.transform = ''
    isMoving.value = false
  }
  function settle(offset: number): void {
    const rail = options.rail.value
    cancelAnimationFrame(frame)
    if (!rail || !offset || matchMedia('(prefers-reduced-motion: reduce)').matches) {
      rest()
      return
    }
    rail.style.transform = ''
    const animation = rail.animate([{ transform: translation(offset) }, { transform: 'none' }], SETTLE)
    settling = animation
    animation.onfinish = () => {
      // An older animation must not end the movement of a newer one.
      if (settling !== animation) return
      settling = null
      rest()
    }
  }
  function reset(): void {
    clearTimeout(timer)
    recognizer.reset()
    stroke = null
    grab()
    rest()
  }

  function begin(): void {
    const panels = options.panels()
    const index = panels.indexOf(options.active())
    const width = options.rail.value?.clientWidth ?? 0
    if (index < 0 || width <= 0) return
    // If the rail is still settling, the new stroke continues from where it is on the screen, so
    // it doesn't jump.
    stroke = { panels, index, width, start: grab() }
    isMoving.value = true
  }
  function receive(packet: SwipeStroke): void {
    if (packet.kind === 'begin') begin()
    if (!stroke) return
    const { index, panels, start, width } = stroke
    const direction = Math.sign(packet.x)
    // Undefined at either end of the list and without a sideways movement. The stroke then can't
    // change the panel and settles back.
    const target = direction ? panels[index + direction] : undefined
    const offset = start + swipeOffset(packet.x, width, !!target)
    if (packet.kind === 'begin' || packet.kind === 'update') {
      paint(offset)
      return
    }
    stroke = null
    if (packet.kind === 'cancel' || !target || !isSwipeFar(packet, width)) {
      settle(offset)
      return
    }
    isOwnChoice = true
    options.select(target)
    void nextTick(() => {
      isOwnChoice = false
      // The new panel is now the origin, so the offset is shifted by one width. With a width of
      // 300 and an offset of 120 to the right, it becomes -180, and the new panel starts 180
      // pixels right of its place, exactly where it was already visible.
      settle(offset - direction * width)
    })
  }
  function take({ consumed, strokes }: WheelAnswer, event?: Event): void {
    if (consumed) event?.preventDefault()
    for (const packet of strokes) receive(packet)
  }

  useEventListener(
    options.root,
    'wheel',
    event => {
      clearTimeout(timer)
      // Mode 0 is pixels, 1 lines and 2 pages, so a delta of 3 lines becomes 48 pixels. Unknown
      // modes count as pixels.
      const unit = [1, LINE_PX, PAGE_PX][event.deltaMode] ?? 1
      const { altKey, cancelable, ctrlKey, defaultPrevented, metaKey, shiftKey, target } = event
      const step = {
        deltaX: event.deltaX * unit,
        deltaY: event.deltaY * unit,
        at: event.timeStamp,
        blocked: !cancelable || defaultPrevented || altKey || ctrlKey || metaKey || shiftKey,
      }
      take(
        recognizer.wheel(step, direction => mayLeave(target, direction)),
        event,
      )
      // A wheel gesture has no closing event. A pause of `RELEASE_MS` counts as the release, and
      // each further wheel event restarts the wait.
      if (recognizer.awaitsRelease()) timer = setTimeout(() => take(recognizer.release()), RELEASE_MS)
    },
    { passive: false },
  )
  // The list is compared as joined text, so a new array with the same panels doesn't reset. The
  // watcher must be synchronous, because `isOwnChoice` is only set until the next tick.
  watch([options.active, () => options.panels().join()], () => isOwnChoice || reset(), { flush: 'sync' })
  // A swipe may end without an event while the window isn't focused.
  useEventListener(window, 'blur', () => stroke && reset())
  let width = 0
  useResizeObserver(options.rail, ([entry]) => {
    const now = entry?.contentRect.width ?? 0
    // A change of height alone keeps the swipe.
    if (now !== width) reset()
    width = now
  })
  onScopeDispose(reset)

  return {
    placeOf(panel) {
      const panels = options.panels()
      const place = panel === options.active() ? 0 : panels.indexOf(panel) - panels.indexOf(options.active())
      if (!place) return panel === options.active() ? 0 : null
      // Only direct neighbors are shown, and only during a movement. The check with `includes`
      // matters when the first panel is active: a panel that isn't in the list has index -1 and
      // would otherwise look like the left neighbor.
      return isMoving.value && Math.abs(place) === 1 && panels.includes(panel) ? place : null
    },
  }
}
