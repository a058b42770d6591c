import { nextTick, type Ref, watch } from 'vue'

/** Puts the focus into a page as it opens. */
export function useFocusWhileOpen(page: Readonly<Ref<HTMLElement | null>>, open: () => boolean): void {
  watch(
    open,
    async isOpen => {
      // A hidden page can't take the focus.
      await nextTick()
      if (isOpen) page.value?.focus({ preventScroll: true })
    },
    { immediate: true },
  )
}
