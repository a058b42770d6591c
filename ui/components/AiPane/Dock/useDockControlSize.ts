/*
 * Picks the size of controls by layout, with a minimum width and height on mobile only.
 */
import { computed, type ComputedRef } from 'vue'
import { useLayoutMode } from '@/store/app/layout-mode.ts'

export function useDockControlSize(): ComputedRef<{ size: 'xs' | 'md'; class?: string }> {
  const { isMobile } = useLayoutMode()
  return computed(() => (isMobile.value ? { size: 'md', class: 'min-h-11 min-w-11' } : { size: 'xs' }))
}
