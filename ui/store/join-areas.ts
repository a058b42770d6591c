// Joins the areas of the store that the first window needs. They are called through `useVelmora()`. New features load their area
// with their first pane instead, as pull requests and the library do. See `late-area.ts`.
import type { StoreArea } from './app/store-area.ts'

type OperationsOf<Areas extends readonly StoreArea[]> = Areas extends readonly [
  infer First extends StoreArea,
  ...infer Others extends readonly StoreArea[],
]
  ? First['operations'] & OperationsOf<Others>
  : object

/** Merges the operations of all areas. Throws if two areas use the same name, as one would silently replace the other. */
export function joinOperations<const Areas extends readonly StoreArea[]>(areas: Areas): OperationsOf<Areas> {
  const joined: Record<string, unknown> = {}
  for (const { operations } of areas)
    for (const [name, operation] of Object.entries(operations)) {
      if (name in joined) throw new Error(`Two areas of the store give "${name}".`)
      joined[name] = operation
    }
  return joined as OperationsOf<Areas>
}
