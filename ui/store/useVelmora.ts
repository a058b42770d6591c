import { effectScope } from 'vue'
import { buildStore, type Velmora } from './store-slices.ts'

export type { Velmora } from './store-slices.ts'

let store: Velmora | undefined

/**
 * Returns the page's store, which has the state and all operations on it. "Velmora" is the internal name of the application,
 * which people know as "Orvo". The name can't change, because branches and environment variables contain it.
 */
export function useVelmora(): Velmora {
  return (store ??= effectScope(true).run(buildStore)!)
}
