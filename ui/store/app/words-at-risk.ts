import { getCurrentScope, onScopeDispose } from 'vue'

/** Returns the name of a place with unsaved text, such as "Artifact data". Null if there is none. */
type Place = () => string | null
const places = new Set<Place>()

/** Registers a place with unsaved text until the surrounding component is removed. */
export function noteWordsAtRisk(place: Place): void {
  places.add(place)
  if (getCurrentScope()) onScopeDispose(() => places.delete(place))
}
/** Lists the places with text that would be lost if the window was closed now. */
export const listWordsAtRisk = (): string[] => [...new Set([...places].flatMap(place => place() ?? []))]
