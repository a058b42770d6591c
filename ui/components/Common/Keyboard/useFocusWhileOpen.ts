import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref, watch } from 'vue'
import { useReturnToPane } from './menu-focus.ts'

const hasNoFocus = () => !document.activeElement || document.activeElement === document.body

/** Keeps the focus in a page while it is open; then it goes back to where the person worked. */
export function useFocusWhileOpen(page: Readonly<Ref<HTMLElement | null>>, open: () => boolean): void {
  const returnToPane = useReturnToPane()
  watch(
    open,
    async (isOpen, wasOpen) => {
      // Only what is shown can take the focus.
      await nextTick()
      if (isOpen) page.value?.focus({ preventScroll: true })
      else if (wasOpen) returnToPane()
    },
    { immediate: true },
  )
  // A button that goes, or is disabled, once it is pressed takes the focus with it, and the keys would then reach
  // what lies behind the page. That shows only after the next frame.
  useEventListener(page, 'click', () =>
    requestAnimationFrame(() =>
      setTimeout(() => {
        if (open() && hasNoFocus()) page.value?.focus({ preventScroll: true })
      }),
    ),
  )
}
