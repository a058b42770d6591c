import { inject, type InjectionKey, onScopeDispose } from 'vue'

type Place = () => boolean
export const changesInDialog: InjectionKey<Set<Place>> = Symbol('changesInDialog')

/** Lets a component in a dialog report unsaved changes that aren't in a text field. The dialog asks before it discards them. */
export function noteChangesInDialog(isChanged: Place): void {
  const places = inject(changesInDialog, null)
  places?.add(isChanged)
  onScopeDispose(() => places?.delete(isChanged))
}
