import { createSharedComposable } from '@vueuse/core'
import { reactive } from 'vue'

/** The groups that are folded, for as long as one of them is shown. */
export const useDiskOutsideCollapse = createSharedComposable(() => {
  const collapsed = reactive(new Set<string>())
  return {
    collapsed,
    toggle(key: string): void {
      if (!collapsed.delete(key)) collapsed.add(key)
    },
  }
})
