import { getCurrentScope, onScopeDispose } from 'vue'

/** Names a place with unsaved text; null if there is none. */
type Place = () => string | null
const places = new Set<Place>()

/** Registers a place with unsaved text until the surrounding component is removed. */
export function noteWordsAtRisk(place: Place): void {
  places.add(place)
  if (getCurrentScope()) onScopeDispose(() => places.delete(place))
}
/** Places with text that would be lost when the window closes. */
export const listWordsAtRisk = (): string[] => [...new Set([...places].flatMap(place => place() ?? []))]
