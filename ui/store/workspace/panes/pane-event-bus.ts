export interface PaneEvent {
  kind: string
  value?: string
}
type Handler = (event: PaneEvent) => void
type GlobalHandler = (key: string, event: PaneEvent) => void

const handlers = new Map<string, Set<Handler>>()
const globalHandlers = new Set<GlobalHandler>()

const bus = {
  subscribe(key: string, handler: Handler): () => void {
    const own = handlers.get(key) ?? new Set()
    handlers.set(key, own.add(handler))
    return () => {
      own.delete(handler)
      if (!own.size && handlers.get(key) === own) handlers.delete(key)
    }
  },
  subscribeGlobal(handler: GlobalHandler): () => void {
    globalHandlers.add(handler)
    return () => globalHandlers.delete(handler)
  },
  dispatch(key: string, event: PaneEvent): void {
    for (const handler of new Set(handlers.get(key))) handler(event)
    for (const handler of new Set(globalHandlers)) handler(key, event)
  },
}
/** Returns the bus for events of terminals and threads. For subscribers that don't need the stored state. */
export const usePaneEventBus = (): typeof bus => bus
