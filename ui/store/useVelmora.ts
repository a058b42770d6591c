import { effectScope } from 'vue'
import { buildStore, type Velmora } from './store-slices.ts'

export type { Velmora } from './store-slices.ts'

let store: Velmora | undefined

/** The page's one store: the state and every operation on it. */
export function useVelmora(): Velmora {
  return (store ??= effectScope(true).run(buildStore)!)
}
