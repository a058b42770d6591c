/*
 * Calls `measure` again whenever something may have shifted: a panel scrolls, the window or root
 * is resized, or `shown`, the panels or their geometry change. All these triggers share one
 * request function, which puts the call off to the next animation frame.
 */
import { useEventListener, useResizeObserver } from '@vueuse/core'
import { nextTick, onScopeDispose, type Ref, watch } from 'vue'
import type { ConflictPanels } from './conflict-panel.ts'

export function useOverlayMeasure(options: {
  root: Readonly<Ref<Element | null>>
  panels: () => ConflictPanels
  shown: () => unknown
  measure: () => void
}): void {
  const { root, panels, shown, measure } = options
  let frame = 0
  // Replaces a frame that is still pending, so a burst of scroll events leads to one `measure` per
  // frame.
  const request = () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(measure)
  }
  const scrollers = () =>
    Object.values(panels()).flatMap(panel => panel?.getScrollElement() ?? []) as HTMLElement[]
  useEventListener(window, 'resize', request)
  useResizeObserver(root as Ref<HTMLElement | null>, request)
  watch(
    panels,
    (_now, _before, onCleanup) => {
      let ends: (() => void)[] = []
      // Wait until the panels have created their editors.
      void nextTick(() => {
        ends = scrollers().map(element => onScroll(element, request))
        request()
      })
      // Reads `ends` only at cleanup, because the list is filled a tick after this line runs.
      onCleanup(() => ends.forEach(end => end()))
    },
    { immediate: true },
  )
  // After a resize, editors wrap their lines a moment later. They then report a new `geometry`, so measure again.
  const geometry = () => Object.values(panels()).map(panel => panel?.geometry)
  // With `post`, the request comes after Vue has updated the DOM.
  watch([shown, panels, geometry], request, { flush: 'post' })
  onScopeDispose(() => cancelAnimationFrame(frame))
}

function onScroll(element: HTMLElement, listener: () => void): () => void {
  element.addEventListener('scroll', listener, { passive: true })
  return () => element.removeEventListener('scroll', listener)
}
