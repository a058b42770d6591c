// Areas that the first window needs are joined here and called through `useVelmora()`. A new feature (pull requests,
// inbox, library, disk space, AI usage) brings its area along with its first pane: `late-area.ts` tells how.
import type { StoreArea } from './app/store-area.ts'

type OperationsOf<Areas extends readonly StoreArea[]> = Areas extends readonly [
  infer First extends StoreArea,
  ...infer Others extends readonly StoreArea[],
]
  ? First['operations'] & OperationsOf<Others>
  : object

/** All operations side by side. Of two areas that give one name, one would silently lose. */
export function joinOperations<const Areas extends readonly StoreArea[]>(areas: Areas): OperationsOf<Areas> {
  const joined: Record<string, unknown> = {}
  for (const { operations } of areas)
    for (const [name, operation] of Object.entries(operations)) {
      if (name in joined) throw new Error(`Two areas of the store give "${name}".`)
      joined[name] = operation
    }
  return joined as OperationsOf<Areas>
}
