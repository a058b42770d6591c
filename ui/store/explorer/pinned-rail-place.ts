import { shallowReactive } from 'vue'

/** Place of the pinned view beside the explorer. Set by the application shell. */
export const pinnedRailPlace = shallowReactive({
  slot: null as HTMLElement | null,
  side: 'right' as 'left' | 'right',
  /** Width of the pinned view; 0 if none is shown. */
  widthPx: 0,
  fits: true,
})
