import { computed, type ComputedRef, toRef } from 'vue'
import { useWindowControlPlacement } from '@/components/Common/Window/useWindowControlPlacement.ts'
import { windowCorner } from '@/store/app/window-corner.ts'

/** In pixels. It is wider where the window's three round buttons stand above it. */
export function useRailWidth(): ComputedRef<number> {
  const buttons = useWindowControlPlacement('rail', { isDesktop: toRef(windowCorner, 'isOurs') })
  return computed(() => (buttons.value.style === 'macos' ? 72 : 56))
}
