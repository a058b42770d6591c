import { getCurrentScope, onScopeDispose } from 'vue'

/** Each tells where words stand that are kept nowhere; null for none. */
type Place = () => string | null
const places = new Set<Place>()

/** For as long as the component is there. */
export function noteWordsAtRisk(place: Place): void {
  places.add(place)
  if (getCurrentScope()) onScopeDispose(() => places.delete(place))
}
/** Where words would go with the window. */
export const listWordsAtRisk = (): string[] => [...new Set([...places].flatMap(place => place() ?? []))]
