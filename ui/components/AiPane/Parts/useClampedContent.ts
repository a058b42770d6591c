import {
  computed,
  type ComputedRef,
  type CSSProperties,
  nextTick,
  onScopeDispose,
  readonly,
  type Ref,
  ref,
  watch,
} from 'vue'
import { findScrollContainer } from '@/components/Common/scroll-container.ts'

const DEFAULT_HEIGHT = 220
const DEFAULT_LINE = 16

interface Measured {
  height: number
  line: number
}
const watched = new WeakMap<Element, (size: Measured) => void>()

function lineHeightOf(content: Element): number {
  const line = content.querySelector('p, li') ?? content.firstElementChild ?? content
  return parseFloat(getComputedStyle(line).lineHeight)
}
/**
 * A single observer for all shortened texts. It runs between layout and painting. Reading styles there causes no further layout,
 * and a long text is shortened before it is visible.
 */
let observer: ResizeObserver | undefined
function observe(element: Element, tell: (size: Measured) => void): void {
  observer ??= new ResizeObserver(entries => {
    const sizes = entries.map(({ contentRect, target }) => ({
      target,
      size: { height: contentRect.height, line: lineHeightOf(target) },
    }))
    for (const { size, target } of sizes) watched.get(target)?.(size)
  })
  watched.set(element, tell)
  observer.observe(element)
}
function stopObserving(element: Element): void {
  watched.delete(element)
  observer?.unobserve(element)
}

export interface ClampedContent {
  expanded: Readonly<Ref<boolean>>
  isOverflowing: ComputedRef<boolean>
  isCollapsed: ComputedRef<boolean>
  /** Style for the element around the content. It cuts off what is below the last visible line. */
  shellStyle: ComputedRef<CSSProperties | undefined>
  toggleLabel: ComputedRef<string>
  toggleIcon: ComputedRef<string>
  /** Pass the button's event, so that the button stays under the pointer when the text above it grows. */
  toggleExpanded: (event?: Event) => Promise<void>
  /** Sets the state of a text that is mounted again. `onResize` isn't called. */
  setExpanded: (expanded: boolean) => void
}

export function useClampedContent(options: {
  content: Readonly<Ref<HTMLElement | null>>
  /** Identifies the text. When the key changes, the new text is collapsed. */
  contentKey: () => unknown
  onResize: () => void
  /** Number of visible lines. Without it, a fixed height is visible. */
  clampLines?: () => number | undefined
  /** Whether the given text is itself only a part. It can then be expanded even if it fits. */
  forceOverflow?: () => boolean
}): ClampedContent {
  const { clampLines, content, contentKey, forceOverflow, onResize } = options
  const expanded = ref(false)
  const size = ref<Measured>({ height: 0, line: DEFAULT_LINE })
  let generation = 0

  const limit = computed(() => {
    const lines = clampLines?.()
    return lines ? lines * size.value.line + 0.5 : DEFAULT_HEIGHT
  })
  const isOverflowing = computed(() => forceOverflow?.() === true || size.value.height > limit.value)
  const isCollapsed = computed(() => isOverflowing.value && !expanded.value)

  watch(
    content,
    (element, before) => {
      if (before) stopObserving(before)
      if (!element) return
      observe(element, ({ height, line }) => {
        size.value = { height, line: Number.isFinite(line) ? line : size.value.line }
      })
    },
    { immediate: true, flush: 'post' },
  )
  watch([content, contentKey], (_, [element]) => {
    if (!element) return
    generation++
    expanded.value = false
  })
  watch(isOverflowing, async isNow => {
    if (!isNow) expanded.value = false
    const now = ++generation
    await nextTick()
    if (now === generation) onResize()
  })
  onScopeDispose(() => {
    generation = NaN
    if (content.value) stopObserving(content.value)
  })

  return {
    expanded: readonly(expanded),
    isOverflowing,
    isCollapsed,
    shellStyle: computed(() =>
      isCollapsed.value ? { maxHeight: `${limit.value}px`, overflow: 'hidden' } : undefined,
    ),
    toggleLabel: computed(() => (expanded.value ? 'Show less' : 'Show more')),
    toggleIcon: computed(() => (expanded.value ? 'i-lucide-chevron-up' : 'i-lucide-chevron-down')),
    async toggleExpanded(event) {
      const control = event?.currentTarget as Element | null | undefined
      const top = control?.getBoundingClientRect().top
      expanded.value = !expanded.value
      await nextTick()
      onResize()
      // The text above the button has changed its height. Scroll by the difference, so that the button stays under the pointer.
      if (control?.isConnected)
        findScrollContainer(control)?.scrollBy({ top: control.getBoundingClientRect().top - top! })
    },
    setExpanded: isExpanded => (expanded.value = isExpanded),
  }
}
