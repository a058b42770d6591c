import { shallowRef, watch, watchEffect } from 'vue'

/** The element that contains the panes. Pages such as the settings cover it. */
export const workspaceArea = shallowRef<HTMLElement | null>(null)

const covers = shallowRef(0)
// Set `inert` on a new element as well. The element is replaced when the side bars change sides, and that is done in the
// settings, which cover it.
watchEffect(
  () => {
    if (workspaceArea.value) workspaceArea.value.inert = covers.value > 0
  },
  { flush: 'sync' },
)
/** Makes the workspace inert while a page covers it. Returns a function that undoes this. */
export function coverWorkspace(): () => void {
  covers.value++
  return () => {
    covers.value--
  }
}
export function useWorkspaceCover(isOpen: () => boolean): void {
  watch(isOpen, (isCovered, _, onCleanup) => isCovered && onCleanup(coverWorkspace()), { immediate: true })
}
