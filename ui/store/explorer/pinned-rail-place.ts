import { shallowReactive } from 'vue'

/** The shelf as the shell has room for it. */
export const pinnedRailPlace = shallowReactive({
  /** Where what stands on the shelf is drawn. */
  slot: null as HTMLElement | null,
  side: 'right' as 'left' | 'right',
  /** 0 while nothing stands there. */
  widthPx: 0,
  fits: true,
})
