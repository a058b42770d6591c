import { computed, type ComputedRef } from 'vue'
import { useWindowControlPlacement } from '@/components/Common/Window/useWindowControlPlacement.ts'
import { getHostPlatform } from '@/platform/host-system.ts'
import { windowCorner } from '@/store/app/window-corner.ts'

/** Width of the three round window buttons in pixels, with the space around them. macOS itself draws them equally wide. */
export const ROUND_BUTTONS_WIDTH = 72

/** Width of the rail in pixels. It is larger if the three round window buttons are above it. */
export function useRailWidth(): ComputedRef<number> {
  const isDesktop = computed(() => windowCorner.isOurs || getHostPlatform() === 'macos')
  const buttons = useWindowControlPlacement('rail', { isDesktop })
  return computed(() => (buttons.value.style === 'macos' ? ROUND_BUTTONS_WIDTH : 56))
}
