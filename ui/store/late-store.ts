export interface LateStore<Store> {
  store: Store
  fill: (built: Store) => void
}

/**
 * Creates a placeholder for the store, for areas that are created before the store is complete. They may call `store.x()` later.
 * Reading an operation before `fill` is called throws an error.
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
