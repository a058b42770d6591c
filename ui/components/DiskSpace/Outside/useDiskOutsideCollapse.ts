/*
 * Shares one set of collapsed keys among the components using it, until the last one is unmounted.
 */
import { createSharedComposable } from '@vueuse/core'
import { reactive } from 'vue'

export const useDiskOutsideCollapse = createSharedComposable(() => {
  const collapsed = reactive(new Set<string>())
  return {
    collapsed,
    toggle(key: string): void {
      if (!collapsed.delete(key)) collapsed.add(key)
    },
  }
})
