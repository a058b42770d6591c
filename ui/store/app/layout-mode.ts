import { createSharedComposable, useMediaQuery } from '@vueuse/core'
import { computed, type ComputedRef, shallowRef } from 'vue'
import { state } from './state.ts'

export interface LayoutMode {
  /** So narrow that one thing has to follow the other, as on a phone. */
  isMobile: ComputedRef<boolean>
  isDesktop: ComputedRef<boolean>
  /** The person tries the phone's layout on a wide screen. */
  isMobilePreview: ComputedRef<boolean>
  /** Fingers can't hover. */
  hasTouchInput: ComputedRef<boolean>
}

/** What stands for the phone's screen while its layout is tried on a wide one: whatever opens stays within. */
export const previewFrame = shallowRef<HTMLElement | null>(null)

/** The one answer to how much room there is, and to what points at it. */
export const useLayoutMode = createSharedComposable((): LayoutMode => {
  const isNarrow = useMediaQuery('(max-width: 1023px)')
  const isCoarse = useMediaQuery('(pointer: coarse)')
  const isWanted = computed(() => state.settings.mobilePreview === true)
  // The frame makes the mouse a finger: what decides on the frame must not ask for fingers.
  const isMobilePreview = computed(() => isWanted.value && !isNarrow.value)
  // A small window on a desktop has the mouse and the whole shell.
  const isMobile = computed(() => isWanted.value || (isNarrow.value && isCoarse.value))
  return {
    isMobile,
    isDesktop: computed(() => !isMobile.value),
    isMobilePreview,
    hasTouchInput: computed(() => isCoarse.value),
  }
})
