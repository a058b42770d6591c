import { computed, type ComputedRef, toRef } from 'vue'
import { useWindowControlPlacement } from '@/components/Common/Window/useWindowControlPlacement.ts'
import { windowCorner } from '@/store/app/window-corner.ts'

/** Width of the rail in pixels. It is larger if the three round window buttons are above it. */
export function useRailWidth(): ComputedRef<number> {
  const buttons = useWindowControlPlacement('rail', { isDesktop: toRef(windowCorner, 'isOurs') })
  return computed(() => (buttons.value.style === 'macos' ? 72 : 56))
}
