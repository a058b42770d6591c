import { nextTick, type Ref, watch } from 'vue'
import { useReturnToPane } from './menu-focus.ts'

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
}
