import { useEventListener, useResizeObserver } from '@vueuse/core'
import { onScopeDispose, shallowRef, watch } from 'vue'
import { scrollSideways } from './scroll-sideways.ts'

const TOLERANCE_PX = 0.5

/** Keeps the selected tab of a strip on screen, and brings the others there by the wheel. Gives what looks for it anew, for a strip that shows other tabs beside the same one. */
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
  watch([options.selectedKey, () => options.keys?.().join()], ([key]) => key && checkSoon(), {
    immediate: true,
  })
  useEventListener(options.scroller, 'wheel', event => {
    // A new name of the selected tab must not lead back from where somebody has scrolled to.
    selected.value = null
    if (options.axis?.() !== 'vertical') scrollSideways(event)
  })
  // A tab grows when it gets another name, and the strip shrinks with the window.
  useResizeObserver(selected, checkSoon)
  useResizeObserver(options.scroller, checkSoon)
  onScopeDispose(() => cancelAnimationFrame(frame))
  return checkSoon
}
