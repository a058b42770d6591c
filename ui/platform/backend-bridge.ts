import type {
  CommandName,
  CommandPayload,
  CommandResult,
  EventName,
  EventPayload,
} from '@shared/contract/index.ts'
import type { InterestEvent, InterestFilter } from './interest-filters.ts'
import type { PlatformAdapter, Unsubscribe } from './platform-adapter.ts'

export { type Toast, useToastQueue } from './toast-queue.ts'

let active: PlatformAdapter | null = null

export function setActivePlatformAdapter(adapter: PlatformAdapter): void {
  active = adapter
}
export function getActivePlatformAdapter(): PlatformAdapter {
  if (!active)
    throw new Error(
      'No active PlatformAdapter. The host package must call setActivePlatformAdapter() during plugin init.',
    )
  return active
}

export async function invokeBackend<N extends CommandName>(
  command: N,
  ...[payload]: null extends CommandPayload<N> ? [payload?: CommandPayload<N>] : [payload: CommandPayload<N>]
): Promise<CommandResult<N>> {
  return getActivePlatformAdapter().backend.invoke(command, payload)
}

/** Subscribes to an event of the backend. With a filter, the backend only sends it for certain threads, projects or the like. */
export async function subscribeBackendEvent<N extends EventName>(
  event: N,
  handler: (payload: EventPayload<N>) => void,
  options?: { filter?: InterestFilter },
): Promise<Unsubscribe> {
  return active ? active.events.subscribe(event, handler, options) : () => {}
}

/**
 * Tells the backend for which targets it must send an event. Several changes at the same time are sent together. Rejects on
 * failure only if `strict`; otherwise failures are logged.
 */
export async function updateBackendInterest(
  event: InterestEvent,
  filter: InterestFilter,
  strict = false,
): Promise<void> {
  await Promise.resolve()
  try {
    await active?.events.updateFilter?.(event, filter, strict)
  } catch (error) {
    if (strict) throw error
    console.error('[backend] interest update failed:', error)
  }
}

export function hasBackendCapability(name: string): boolean {
  return active?.app.backendCapabilities?.includes(name) ?? false
}
export async function waitForBackendCapabilities(): Promise<void> {
  await active?.app.waitForBackendCapabilities()
}
export function hasBackend(): boolean {
  return active?.app.hasBackend ?? false
}
/** Whether the page runs on a paired phone or in another browser, and not in the desktop window. */
export function isRemoteControlClient(): boolean {
  return active?.app.isRemoteControlClient === true
}
export function onAppLink(handler: (url: string) => void): Unsubscribe {
  return active?.opener.onAppLink(handler) ?? (() => {})
}
