import { useEventListener, useResizeObserver } from '@vueuse/core'
import { onScopeDispose, shallowRef, watch } from 'vue'
import { scrollSideways } from './scroll-sideways.ts'

const TOLERANCE_PX = 0.5

/** Keeps the selected tab of a strip visible. Returns a function that checks this again, for changes that aren't noticed here. */
export function useScrollTabIntoView(options: {
  scroller: () => HTMLElement | null
  selectedKey: () => string | null
  findTab: (scroller: HTMLElement, key: string) => HTMLElement | null
  axis?: () => 'horizontal' | 'vertical'
  /** Keys of all tabs. If a tab is added, it may push the selected one out of view. */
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
    // Scroll smoothly only over a short distance. Past dozens of tabs it would take a second.
    const behavior = hidden > room ? 'instant' : 'smooth'
    if (hidden > TOLERANCE_PX) tab.scrollIntoView({ behavior, block: 'nearest', inline: 'nearest' })
  }
  const checkSoon = () => void (frame ||= requestAnimationFrame(check))
  watch([options.selectedKey, () => options.keys?.().join()], ([key]) => key && checkSoon(), {
    immediate: true,
  })
  useEventListener(options.scroller, 'wheel', event => {
    // Once the person has scrolled away, don't scroll back when the selected tab changes its size, for example with a new name.
    selected.value = null
    if (options.axis?.() !== 'vertical') scrollSideways(event)
  })
  // Other tabs push the selected one out of view when they become wider, for example after a start, when their icons are known.
  useResizeObserver(() => [...(selected.value?.parentElement?.children ?? [])] as HTMLElement[], checkSoon)
  useResizeObserver(options.scroller, checkSoon)
  onScopeDispose(() => cancelAnimationFrame(frame))
  return checkSoon
}
