import { createSharedComposable, useMediaQuery } from '@vueuse/core'
import { computed, type ComputedRef, shallowRef } from 'vue'
import { state } from './state.ts'

export interface LayoutMode {
  /** Whether the page has the layout for phones, which shows one view at a time. */
  isMobile: ComputedRef<boolean>
  isDesktop: ComputedRef<boolean>
  /** Whether the phone layout is being previewed on a wide screen. */
  isMobilePreview: ComputedRef<boolean>
  /** Whether a touch screen is the main input, so that nothing can be hovered. */
  hasTouchInput: ComputedRef<boolean>
}

/** The element that frames the preview of the phone layout. Dialogs and menus must open inside it. */
export const previewFrame = shallowRef<HTMLElement | null>(null)

export const useLayoutMode = createSharedComposable((): LayoutMode => {
  const isNarrow = useMediaQuery('(max-width: 1023px)')
  const isCoarse = useMediaQuery('(pointer: coarse)')
  const isWanted = computed(() => state.settings.mobilePreview === true)
  // The preview must not depend on touch input, because its own frame emulates touch with the mouse.
  const isMobilePreview = computed(() => isWanted.value && !isNarrow.value)
  // The phone layout needs a touch screen, too. A narrow window on a desktop keeps the desktop layout.
  const isMobile = computed(() => isWanted.value || (isNarrow.value && isCoarse.value))
  return {
    isMobile,
    isDesktop: computed(() => !isMobile.value),
    isMobilePreview,
    hasTouchInput: computed(() => isCoarse.value),
  }
})
