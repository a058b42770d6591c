import { createSharedComposable, useMediaQuery } from '@vueuse/core'

/** Whether fingers are the main way to point. */
export const useTouchInput = createSharedComposable(() => useMediaQuery('(pointer: coarse)'))
