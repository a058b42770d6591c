import type { PaneStatus } from '@shared/contract/terminals.ts'
import { type Ref, ref } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'

export interface PaneStatusesSlice {
  /** Whether the statuses of terminals, scripts and threads were loaded. Until then, a missing status means nothing. */
  arePaneStatusesKnown: Readonly<Ref<boolean>>
  loadPaneStatuses: () => Promise<void>
  handlePaneStatusChanged: (event: { status: PaneStatus }) => void
}

const saysTheSame = (one: PaneStatus | undefined, other: PaneStatus) =>
  !!one?.updatedAt &&
  one.displayStatus === other.displayStatus &&
  one.detail === other.detail &&
  one.source === other.source
/** Updates the stored statuses, but replaces only changed ones. Computed values that read others then don't run again. */
function takeStatuses(held: Record<string, PaneStatus>, listed: ReadonlyMap<string, PaneStatus>): void {
  for (const key of Object.keys(held)) if (!listed.has(key)) delete held[key]
  for (const [key, status] of listed) if (!saysTheSame(held[key], status)) held[key] = status
}

/** Keeps the status of each terminal, script and thread, even if no pane shows it. */
export function createPaneStatusesSlice(state: AppState): PaneStatusesSlice {
  /** Running requests, each with the events received since it began. These events are newer than the requested list. */
  const reported = new Set<Map<string, PaneStatus>>()
  let newest: Map<string, PaneStatus>
  const arePaneStatusesKnown = ref(false)

  return {
    arePaneStatusesKnown,
    handlePaneStatusChanged({ status }) {
      state.paneStatuses[status.key] = status
      for (const load of reported) load.set(status.key, status)
    },
    async loadPaneStatuses() {
      const isCurrent = createStaleResultGuard(state)
      const during = new Map<string, PaneStatus>()
      newest = during
      reported.add(during)
      try {
        const listed = await invokeBackend('list_pane_statuses')
        if (!isCurrent() || newest !== during) return
        const statuses = [...listed, ...during.values()].map(status => [status.key, status] as const)
        takeStatuses(state.paneStatuses, new Map(statuses))
        arePaneStatusesKnown.value = true
      } finally {
        reported.delete(during)
      }
    },
  }
}
