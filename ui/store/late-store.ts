export interface LateStore<Store> {
  store: Store
  fill: (built: Store) => void
}

/**
 * The store, for areas that are built before it is whole: they keep it and call `store.x()` later. A read before `fill`
 * throws, for what it gave would be missing without a word.
 */
export function lateStore<Store extends object>(): LateStore<Store> {
  let built: Store | undefined
  const store = new Proxy({} as Store, {
    get(_, name) {
      if (!built) throw new Error(`The store was asked for "${String(name)}" while it is being built.`)
      return built[name as keyof Store]
    },
  })
  return { store, fill: whole => (built = whole) }
}
