import { effectScope } from 'vue'
import { buildStore, type Velmora } from './store-slices.ts'

export type { Velmora } from './store-slices.ts'

let store: Velmora | undefined

/**
 * The page's one store: the state and every operation on it. "Velmora" is the application's inner name, which branches
 * and variables that others rely on carry as well; people read "Orvo".
 */
export function useVelmora(): Velmora {
  return (store ??= effectScope(true).run(buildStore)!)
}
