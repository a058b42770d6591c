import { computed, type ComputedRef } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

export interface RailSide {
  railOnRight: ComputedRef<boolean>
  /** Where what belongs to the rail opens: towards the window's middle. */
  railPopoverSide: ComputedRef<'left' | 'right'>
}

export function useRailSide(): RailSide {
  const { state } = useVelmora()
  const railOnRight = computed(() => state.settings.projectRailSide === 'right')
  return { railOnRight, railPopoverSide: computed(() => (railOnRight.value ? 'left' : 'right')) }
}
