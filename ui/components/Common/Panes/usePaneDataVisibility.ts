import { useDocumentVisibility } from '@vueuse/core'
import { computed, type ComputedRef, inject, type InjectionKey, provide } from 'vue'

type IsVisible = () => boolean
const HOST: InjectionKey<IsVisible> = Symbol('pane-host-data-visibility')
const PANE: InjectionKey<IsVisible> = Symbol('pane-data-visibility')
const always: IsVisible = () => true
const documentVisibility = useDocumentVisibility()

/** Tells the panes inside a component whether that component is visible. */
export function providePaneHostDataVisibility(isVisible: IsVisible): void {
  provide(HOST, isVisible)
}
export function providePaneDataVisibility(isVisible: IsVisible): void {
  const isHostVisible = inject(HOST, always)
  provide(PANE, () => isHostVisible() && isVisible())
}
/** Whether a pane is visible and may load its data. Hidden panes load nothing. */
export function usePaneDataVisibility(condition: IsVisible = always): ComputedRef<boolean> {
  const isPaneVisible = inject(PANE, inject(HOST, always))
  return computed(() => isPaneVisible() && condition() && documentVisibility.value !== 'hidden')
}
