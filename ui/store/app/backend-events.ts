/*
 * Subscribes the event handlers that the store areas declare. An area without `events` adds
 * nothing, and the subscriptions are started without being awaited.
 */
import type { EventName, EventPayload } from '@shared/contract/index.ts'
import { subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import type { StoreArea } from './store-area.ts'

export function wireBackendEvents(areas: readonly StoreArea[]): void {
  for (const { events } of areas)
    for (const [name, handle] of Object.entries(events ?? {}))
      void subscribeBackendEvent(name as EventName, handle as (payload: EventPayload<EventName>) => void)
}
