import { useDocumentVisibility } from '@vueuse/core'
import { computed, type ComputedRef, inject, type InjectionKey, provide } from 'vue'

type IsVisible = () => boolean
const HOST: InjectionKey<IsVisible> = Symbol('pane-host-data-visibility')
const PANE: InjectionKey<IsVisible> = Symbol('pane-data-visibility')
const always: IsVisible = () => true
const documentVisibility = useDocumentVisibility()

/** Says whether the place in which panes are drawn is on screen. */
export function providePaneHostDataVisibility(isVisible: IsVisible): void {
  provide(HOST, isVisible)
}
/** Says the same of one pane in it. */
export function providePaneDataVisibility(isVisible: IsVisible): void {
  const isHostVisible = inject(HOST, always)
  provide(PANE, () => isHostVisible() && isVisible())
}
/** Whether the pane may load its data now and keep it fresh. What can't be seen does no work. */
export function usePaneDataVisibility(condition: IsVisible = always): ComputedRef<boolean> {
  const isPaneVisible = inject(PANE, inject(HOST, always))
  return computed(() => isPaneVisible() && condition() && documentVisibility.value !== 'hidden')
}
