import type { SidecarBridge } from '@shared/bridge-channels.ts'
import { drawInTurn } from './drawing-turns.ts'
import type { Unsubscribe } from './platform-adapter.ts'

type Handler = (payload: never) => void
let handlers: Map<string, Set<Handler>> | undefined

/**
 * Changes of AI threads. Only this event comes dozens of times a second, because agents are working. If each one was rendered
 * separately, the page would hang.
 */
const PATCH = 'ai-session-view:patch'
const patches: unknown[] = []

function handOn(event: string, payload: unknown): void {
  for (const take of new Set(handlers?.get(event))) {
    try {
      take(payload as never)
    } catch (error) {
      console.error(`[backend] a handler of ${event} failed:`, error)
    }
  }
}
export const handOnPatches = (): void => patches.splice(0).forEach(patch => handOn(PATCH, patch))

/** Subscribes to an event of the backend by its name. All subscriptions share one listener. */
export function subscribeSidecarEvent(
  bridge: Pick<SidecarBridge, 'onEvent'>,
  name: string,
  handler: Handler,
): Unsubscribe {
  if (!handlers) {
    handlers = new Map()
    bridge.onEvent((event, payload) => {
      if (event !== PATCH) handOn(event, payload)
      else if (patches.push(payload) === 1) void drawInTurn(handOnPatches)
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
