import { shallowReactive } from 'vue'

/** Position of the pinned rail view, set by the application shell. */
export const pinnedRailPlace = shallowReactive({
  slot: null as HTMLElement | null,
  side: 'right' as 'left' | 'right',
  /** 0 if no view is shown. */
  widthPx: 0,
  fits: true,
})
