import { inject, type InjectionKey, onScopeDispose } from 'vue'

type Place = () => boolean
export const changesInDialog: InjectionKey<Set<Place>> = Symbol('changesInDialog')

/** Tells the dialog around it whether closing would lose more than what stands in its fields. */
export function noteChangesInDialog(isChanged: Place): void {
  const places = inject(changesInDialog, null)
  places?.add(isChanged)
  onScopeDispose(() => places?.delete(isChanged))
}
