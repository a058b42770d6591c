import { nextTick, type Ref, watch } from 'vue'

export function useFocusWhileOpen(page: Readonly<Ref<HTMLElement | null>>, open: () => boolean): void {
  watch(
    open,
    async isOpen => {
      // Wait until the page is visible, as hidden elements can't take the focus.
      await nextTick()
      if (isOpen) page.value?.focus({ preventScroll: true })
    },
    { immediate: true },
  )
}
