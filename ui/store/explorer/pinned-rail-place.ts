import { shallowReactive } from 'vue'

/** Position of the pinned rail view, set by the application shell. */
export const pinnedRailPlace = shallowReactive({
  /** The element into which the pinned view is rendered. */
  slot: null as HTMLElement | null,
  side: 'right' as 'left' | 'right',
  /** 0 if no view is shown. */
  widthPx: 0,
  fits: true,
})
