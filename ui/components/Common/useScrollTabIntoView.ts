import { useEventListener, useResizeObserver } from '@vueuse/core'
import { onScopeDispose, shallowRef, watch } from 'vue'
import { scrollSideways } from './scroll-sideways.ts'
import { useHandAmongRows } from './useHandAmongRows.ts'

const TOLERANCE_PX = 0.5
/** Who wants to press what has grown out of sight waits no longer. */
const REST_MS = 2500
/** So long a tab that has just come to the front finds its size, and the row moves with it in any case. */
const SETTLE_MS = 1000

/** Keeps the selected tab of a strip on screen, and brings the others there by the wheel. The answer looks anew, for who shows other tabs beside the same one. */
export function useScrollTabIntoView(options: {
  scroller: () => HTMLElement | null
  selectedKey: () => string | null
  findTab: (scroller: HTMLElement, key: string) => HTMLElement | null
  axis?: () => 'horizontal' | 'vertical'
  /** All of them: one that comes back beside the selected one pushes it away. */
  keys?: () => readonly string[]
}): () => void {
  let frame = 0
  const selected = shallowRef<HTMLElement | null>(null)
  function check(): void {
    frame = 0
    const scroller = options.scroller()
    const key = options.selectedKey()
    const tab = (scroller && key && options.findTab(scroller, key)) || null
    selected.value = tab
    if (!scroller || !tab) return
    const [outer, inner] = [scroller.getBoundingClientRect(), tab.getBoundingClientRect()]
    const [start, end, room] =
      options.axis?.() === 'vertical'
        ? [outer.top - inner.top, inner.bottom - outer.bottom, outer.height]
        : [outer.left - inner.left, inner.right - outer.right, outer.width]
    const hidden = Math.max(start, end)
    // A way past dozens of tabs would be drawn for a second.
    const behavior = hidden > room ? 'instant' : 'smooth'
    if (hidden > TOLERANCE_PX) tab.scrollIntoView({ behavior, block: 'nearest', inline: 'nearest' })
  }
  const checkSoon = () => void (frame ||= requestAnimationFrame(check))
  let selectedAt = 0
  watch(options.selectedKey, () => (selectedAt = performance.now()), { immediate: true })
  watch([options.selectedKey, () => options.keys?.().join()], ([key]) => key && checkSoon(), {
    immediate: true,
  })
  useEventListener(options.scroller, 'wheel', event => {
    if (options.axis?.() !== 'vertical') scrollSideways(event)
  })
  // A tab grows when it gets another name, and the strip shrinks with the window, or as the list of all tabs comes beside it.
  // The others stay where they are until nobody is about to press one.
  let hasChanged = false
  const { isSteady } = useHandAmongRows(REST_MS)
  function followSize(): void {
    const isSettling = performance.now() - selectedAt < SETTLE_MS
    if (hasChanged && (isSettling || !isSteady.value)) checkSoon()
    hasChanged &&= isSteady.value
  }
  useResizeObserver([selected, options.scroller], () => {
    hasChanged = true
    followSize()
  })
  watch(isSteady, followSize)
  onScopeDispose(() => cancelAnimationFrame(frame))
  return checkSoon
}
