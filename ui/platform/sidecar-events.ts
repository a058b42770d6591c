import type { SidecarBridge } from '@shared/bridge-channels.ts'
import type { Unsubscribe } from './platform-adapter.ts'

type Handler = (payload: never) => void
let handlers: Map<string, Set<Handler>> | undefined

/** One listener on the bridge's event stream, fanned out by event name. */
export function subscribeSidecarEvent(
  bridge: Pick<SidecarBridge, 'onEvent'>,
  name: string,
  handler: Handler,
): Unsubscribe {
  if (!handlers) {
    const all = new Map<string, Set<Handler>>()
    handlers = all
    bridge.onEvent((event, payload) => {
      for (const take of new Set(all.get(event))) {
        try {
          take(payload as never)
        } catch (error) {
          console.error(`[backend] a handler of ${event} failed:`, error)
        }
      }
    })
  }
  const all = handlers
  const named = all.get(name) ?? new Set()
  all.set(name, named.add(handler))
  return () => {
    named.delete(handler)
    if (!named.size && all.get(name) === named) all.delete(name)
  }
}
