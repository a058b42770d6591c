export interface LateStore<Store> {
  store: Store
  fill: (built: Store) => void
}

/**
 * The store, for areas created before it is complete. They may call `store.x()` later. Reading an operation before `fill` throws,
 * as it would be undefined.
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
