import { inject, type InjectionKey, onScopeDispose } from 'vue'

type Place = () => boolean
export const changesInDialog: InjectionKey<Set<Place>> = Symbol('changesInDialog')

/** Tells the surrounding dialog about unsaved changes outside its text fields. */
export function noteChangesInDialog(isChanged: Place): void {
  const places = inject(changesInDialog, null)
  places?.add(isChanged)
  onScopeDispose(() => places?.delete(isChanged))
}
