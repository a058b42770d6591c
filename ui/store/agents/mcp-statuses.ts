/*
 * Keeps the latest known status of MCP servers, from three sources: the statuses stored by the
 * backend, its change events, and probes started here. All three pass through `merge`, which lets
 * the newer record win. `inFlight` tells which check may still report on a server, and
 * `generation` makes replies from before a state reset void. `ensureFresh` waits for the stored
 * statuses, then probes just the servers whose status is missing, old or made for other settings.
 */
import type { McpStatuses, McpStatusRecord } from '@shared/contract/agent-tools.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { McpServer } from '@shared/settings/agent-settings.ts'
import { effectScope, shallowReactive, watch } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { isLocalDesktopHost } from '../app/open-local.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { state } from '../app/state.ts'

const FRESH_MS = 5 * 60_000

export interface McpStatusesStore {
  readonly statuses: Readonly<McpStatuses>
  readonly checking: ReadonlySet<string>
  readonly error: string | null
  /** Checks whether the servers with these ids work, even if they were checked recently. */
  check: (ids: readonly string[]) => Promise<void>
  ensureFresh: (servers: readonly McpServer[]) => Promise<void>
}

function createMcpStatuses(): McpStatusesStore {
  const data = shallowReactive({
    statuses: {} as Readonly<McpStatuses>,
    checking: new Set() as ReadonlySet<string>,
    error: null as string | null,
  })
  // Goes up at each reset. Async work notes the number at its start and drops its result if the
  // number has changed since.
  let generation = 0
  /** By server id, a token for the latest check. Results of earlier checks are ignored. */
  const inFlight = new Map<string, symbol>()
  // By server id, the settings as JSON when `ensureFresh` last saw them.
  const fingerprints = new Map<string, string>()
  const showChecking = () => (data.checking = new Set(inFlight.keys()))
  const fail = (error: unknown) => (data.error = toErrorMessage(error))

  // Records with the same time replace the present one. With a record from 1000 in place, one from
  // 900 is dropped and another from 1000 is taken.
  function merge(incoming: Readonly<McpStatuses>): void {
    const isNewer = ([id, record]: [string, McpStatusRecord]) =>
      record.checkedAtMs >= (data.statuses[id]?.checkedAtMs ?? 0)
    data.statuses = { ...data.statuses, ...Object.fromEntries(Object.entries(incoming).filter(isNewer)) }
  }
  async function load(): Promise<void> {
    const own = generation
    try {
      const stored = await invokeBackend('get_mcp_statuses')
      if (own === generation) merge(stored)
    } catch (error) {
      if (own === generation) fail(error)
    }
  }
  void subscribeBackendEvent('mcp-status:changed', incoming => {
    merge(incoming)
    // A record that is now in place was accepted by `merge`, so it settles the running check of
    // that server. The later probe reply for it is then ignored.
    for (const [id, record] of Object.entries(incoming)) if (data.statuses[id] === record) inFlight.delete(id)
    showChecking()
  }).catch(fail)
  // `load` catches its own errors, so waiting for this promise can't make `ensureFresh` fail.
  let loaded = Promise.resolve()
  watch(
    () => state.ready,
    isReady => isReady && (loaded = load()),
    { immediate: true },
  )
  onAppStateReset(
    state,
    () => {
      generation++
      inFlight.clear()
      fingerprints.clear()
      Object.assign(data, { statuses: {}, error: null })
      showChecking()
    },
    { detached: true },
  )

  async function check(ids: readonly string[]): Promise<void> {
    if (!ids.length || !isLocalDesktopHost()) return
    const own = generation
    const token = Symbol('check')
    // A later check of the same server replaces the token. After `check(['a', 'b'])` and then
    // `check(['b'])`, the first reply may still update a, but not b.
    const isOurs = (id: string) => inFlight.get(id) === token
    for (const id of ids) inFlight.set(id, token)
    showChecking()
    data.error = null
    try {
      const found = await invokeBackend('probe_mcp_servers', { ids: [...ids] })
      if (own === generation) merge(Object.fromEntries(Object.entries(found).filter(([id]) => isOurs(id))))
    } catch (error) {
      if (own === generation) fail(error)
    } finally {
      // Ids that a newer check has taken over stay marked as being checked.
      for (const id of ids) if (isOurs(id)) inFlight.delete(id)
      showChecking()
    }
  }
  return {
    get statuses() {
      return data.statuses
    },
    get checking() {
      return data.checking
    },
    get error() {
      return data.error
    },
    check,
    async ensureFresh(servers) {
      await loaded
      const due = servers.filter(server => {
        const { id } = server
        const [before, now] = [fingerprints.get(id), JSON.stringify(server)]
        // Must be noted for servers that turn out not to be due as well, or a later change of
        // their settings would go unnoticed.
        fingerprints.set(id, now)
        // The old status says nothing about the changed settings, so it is removed and the server
        // is due even while a check runs. A server seen for the first time is judged by age
        // instead.
        if (before !== undefined && before !== now) {
          const { [id]: _, ...others } = data.statuses
          data.statuses = others
          return true
        }
        const checkedAtMs = data.statuses[id]?.checkedAtMs
        // A status from 4 minutes ago is kept, one from exactly 5 minutes ago is due.
        return !inFlight.has(id) && (checkedAtMs === undefined || Date.now() - checkedAtMs >= FRESH_MS)
      })
      await check(due.map(({ id }) => id))
    },
  }
}

let store: McpStatusesStore | undefined
export function useMcpStatuses(): McpStatusesStore {
  // The scope is detached, so the watcher outlives the component that happens to ask first.
  return (store ??= effectScope(true).run(createMcpStatuses)!)
}
