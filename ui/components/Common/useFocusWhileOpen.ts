import { nextTick, type Ref, watch } from 'vue'

/** Moves the focus into a page when it opens, and back to where it was when it closes. */
export function useFocusWhileOpen(page: Readonly<Ref<HTMLElement | null>>, open: () => boolean): void {
  let before: HTMLElement | null = null
  watch(
    open,
    async isOpen => {
      if (isOpen) before = document.activeElement instanceof HTMLElement ? document.activeElement : null
      // Only what is shown can take the focus.
      await nextTick()
      const target = isOpen ? page.value : before
      const isFree = !document.activeElement || document.activeElement === document.body
      if (isOpen || isFree) target?.focus({ preventScroll: true })
    },
    { immediate: true },
  )
}
