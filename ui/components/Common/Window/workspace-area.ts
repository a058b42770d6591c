import { shallowRef, watchEffect } from 'vue'

/** The element that contains the panes. Full pages are placed above it. */
export const workspaceArea = shallowRef<HTMLElement | null>(null)

const covers = shallowRef(0)
// The element is replaced when the side bars change sides, which is a setting in a page that covers it.
watchEffect(
  () => {
    if (workspaceArea.value) workspaceArea.value.inert = covers.value > 0
  },
  { flush: 'sync' },
)
/** Makes the workspace inert while a page covers it. Returns a function that ends this. */
export function coverWorkspace(): () => void {
  covers.value++
  return () => {
    covers.value--
  }
}
