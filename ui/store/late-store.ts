import type { Velmora } from './store-slices.ts'

export interface LateStore {
  store: Velmora
  fill: (built: Velmora) => void
}

/**
 * The store, for areas that are built before it is whole: they keep it and call `store.x()` later. A read before `fill`
 * throws, for what it gave would be missing without a word.
 */
export function lateStore(): LateStore {
  let built: Velmora | undefined
  const store = new Proxy({} as Velmora, {
    get(_, name) {
      if (!built) throw new Error(`The store was asked for "${String(name)}" while it is being built.`)
      return built[name as keyof Velmora]
    },
  })
  return { store, fill: whole => (built = whole) }
}
