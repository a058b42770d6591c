/*
 * Holds the list of the backend's AI monitors. Nothing is loaded until `start` is called, which
 * subscribes to changes and requests the list. Events carry the full list and replace it at once,
 * while a requested list counts only if no event came in between.
 */
import type { AiMonitor } from '@shared/ai/monitors.ts'
import { effectScope, shallowReactive } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createCoalescedRefresh } from '../app/coalesced-refresh.ts'

export interface MonitorsStore {
  readonly monitors: readonly AiMonitor[]
  readonly loaded: boolean
  start: () => void
  cancel: (id: string) => Promise<void>
  cancelMany: (ids: readonly string[]) => Promise<void>
}

function createMonitors(): MonitorsStore {
  const data = shallowReactive({ monitors: [] as readonly AiMonitor[], loaded: false })
  const show = (monitors: readonly AiMonitor[] | null | undefined) =>
    Object.assign(data, { monitors: monitors ?? [], loaded: true })
  /** Counts the backend's events about changed monitors. A list that was requested before the latest event is outdated. */
  let eventCount = 0
  const { refresh } = createCoalescedRefresh({
    async load() {
      const before = eventCount
      const monitors = await invokeBackend('list_monitors')
      // If the count was 3 at the request and an event has made it 4, the reply is older than what
      // is shown. Null tells `apply` to keep the present list.
      return before === eventCount ? monitors : null
    },
    apply: monitors => monitors && show(monitors),
    fail: () => {},
    clear: () => Object.assign(data, { monitors: [], loaded: false }),
  })
  let hasStarted = false
  async function cancel(id: string): Promise<void> {
    // An error needn't be shown: the monitor stays in the list until the backend reports that it has ended.
    await invokeBackend('cancel_monitor', { id }).catch(() => {})
  }
  return {
    get monitors() {
      return data.monitors
    },
    get loaded() {
      return data.loaded
    },
    start() {
      if (hasStarted) return
      // Set before the async calls, so several components can call `start` without a second
      // subscription.
      hasStarted = true
      void subscribeBackendEvent('monitors:changed', ({ monitors }) => {
        eventCount++
        show(monitors)
      }).catch(() => {})
      void refresh().catch(() => {})
    },
    cancel,
    async cancelMany(ids) {
      // Works on all ids at the same time. `cancel` swallows its errors, so one failure doesn't
      // hide the outcome of the others.
      await Promise.all(ids.map(cancel))
    },
  }
}

let store: MonitorsStore | undefined
export function useMonitors(): MonitorsStore {
  return (store ??= effectScope(true).run(createMonitors)!)
}
