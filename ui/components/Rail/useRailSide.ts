import { computed, type ComputedRef } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

export interface RailSide {
  railOnRight: ComputedRef<boolean>
  /** Side to which popovers of the rail open. This is towards the middle of the window. */
  railPopoverSide: ComputedRef<'left' | 'right'>
}

export function useRailSide(): RailSide {
  const { state } = useVelmora()
  const railOnRight = computed(() => state.settings.projectRailSide === 'right')
  return { railOnRight, railPopoverSide: computed(() => (railOnRight.value ? 'left' : 'right')) }
}
