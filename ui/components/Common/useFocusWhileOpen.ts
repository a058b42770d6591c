import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref, watch } from 'vue'

const hasNoFocus = () => !document.activeElement || document.activeElement === document.body

/** Keeps the focus in a page while it is open, and puts it back where it was when it closes. */
export function useFocusWhileOpen(page: Readonly<Ref<HTMLElement | null>>, open: () => boolean): void {
  let before: HTMLElement | null = null
  watch(
    open,
    async isOpen => {
      if (isOpen) before = document.activeElement instanceof HTMLElement ? document.activeElement : null
      // Only what is shown can take the focus.
      await nextTick()
      if (isOpen) page.value?.focus({ preventScroll: true })
      else if (hasNoFocus()) before?.focus({ preventScroll: true })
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
