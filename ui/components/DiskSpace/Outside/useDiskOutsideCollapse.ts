import { createSharedComposable } from '@vueuse/core'
import { reactive } from 'vue'

/** Collapsed groups, shared while at least one group is mounted. */
export const useDiskOutsideCollapse = createSharedComposable(() => {
  const collapsed = reactive(new Set<string>())
  return {
    collapsed,
    toggle(key: string): void {
      if (!collapsed.delete(key)) collapsed.add(key)
    },
  }
})
