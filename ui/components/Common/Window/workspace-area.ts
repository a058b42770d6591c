import { shallowRef, watchEffect } from 'vue'

/** The part of the window that shows the panes; full pages lay themselves over it. */
export const workspaceArea = shallowRef<HTMLElement | null>(null)

const covers = shallowRef(0)
// It is drawn anew when the parts of the window change sides, which is chosen in a page that covers it.
watchEffect(
  () => {
    if (workspaceArea.value) workspaceArea.value.inert = covers.value > 0
  },
  { flush: 'sync' },
)
/** Keeps the keyboard out of what a page hides; gives the way to end that. */
export function coverWorkspace(): () => void {
  covers.value++
  return () => {
    covers.value--
  }
}
