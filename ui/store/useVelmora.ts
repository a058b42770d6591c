import { effectScope } from 'vue'
import { buildStore, type Velmora } from './store-slices.ts'

export type { Velmora } from './store-slices.ts'

let store: Velmora | undefined

/**
 * The page's store: the state and every operation on it. "Velmora" is the app's internal name, which can't change as branch names
 * and environment variables contain it. People know the app as "Orvo".
 */
export function useVelmora(): Velmora {
  return (store ??= effectScope(true).run(buildStore)!)
}
