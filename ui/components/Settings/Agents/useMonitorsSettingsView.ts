/*
 * Lists the monitors under the threads that own them, narrowed by status and search text. The
 * monitors live in a shared store, which is started here; everything else is computed from it and
 * from the two filter values. Filtering comes before grouping, so a thread without a matching
 * monitor doesn't appear. Cancelling is passed straight to the store.
 */
import type { AiMonitor } from '@shared/ai/monitors.ts'
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { useMonitorTargetLinks } from '@/components/Monitors/useMonitorTargetLinks.ts'
import {
  monitorSourceDescription,
  monitorSourceTarget,
  type MonitorTarget,
} from '@/model/ai/monitors/monitor-sources.ts'
import { groupMonitorsByOwner, monitorStatusGroup } from '@/model/ai/monitors/monitors.ts'
import { useMonitors } from '@/store/agents/monitors.ts'

type StatusFilter = 'active' | 'finished' | 'all'
export interface MonitorOwner {
  target: MonitorTarget
  title: string
  monitors: AiMonitor[]
  activeIds: string[]
}
export interface MonitorsSettingsView {
  total: ComputedRef<number>
  query: Ref<string>
  statusFilter: Ref<string>
  statusItems: ComputedRef<{ label: string; value: StatusFilter; count: number }[]>
  owners: ComputedRef<MonitorOwner[]>
  cancel: (id: string) => Promise<void>
  cancelMany: (ids: readonly string[]) => Promise<void>
}

export function useMonitorsSettingsView(): MonitorsSettingsView {
  const store = useMonitors()
  // The computed values below read the store's list each time, so monitors that arrive after this
  // call show up by themselves.
  store.start()
  const { describe } = useMonitorTargetLinks()
  const query = ref('')
  const statusFilter = ref<string>('active')

  const threadTarget = (threadId: string): MonitorTarget => ({
    kind: 'thread',
    key: `thread:${threadId}`,
    threadId,
  })
  // Expects `wanted` trimmed and in lower case, as only the monitor's texts are converted here. An
  // empty string matches every monitor.
  function matches({ condition, label, ownerThreadId, source }: AiMonitor, wanted: string): boolean {
    const titles = [threadTarget(ownerThreadId), monitorSourceTarget(source)].map(
      target => describe(target).title,
    )
    const texts = [label, condition ?? '', monitorSourceDescription(source), ...titles]
    // The line break keeps neighbouring texts apart: with the label "build" and the condition
    // "done", a search for "builddone" finds nothing.
    return texts.join('\n').toLowerCase().includes(wanted)
  }
  const total = computed(() => store.monitors.length)
  // Counts by status group, like the filter. Whatever isn't in the active group is counted as
  // finished, so both counts add up to the total. The search doesn't affect them.
  const activeCount = computed(
    () => store.monitors.filter(({ status }) => monitorStatusGroup(status) === 'active').length,
  )
  return {
    total,
    query,
    statusFilter,
    statusItems: computed(() => [
      { label: 'Active', value: 'active', count: activeCount.value },
      { label: 'Finished', value: 'finished', count: total.value - activeCount.value },
      { label: 'All', value: 'all', count: total.value },
    ]),
    owners: computed(() => {
      const wanted = query.value.trim().toLowerCase()
      const shown = store.monitors.filter(
        monitor =>
          (statusFilter.value === 'all' || statusFilter.value === monitorStatusGroup(monitor.status)) &&
          matches(monitor, wanted),
      )
      return groupMonitorsByOwner(shown).map(({ monitors, ownerThreadId }) => {
        const target = threadTarget(ownerThreadId)
        // Compares the status itself, not its group, and sees only monitors that passed the
        // filters. A search therefore also shortens this list.
        const activeIds = monitors.filter(({ status }) => status === 'active').map(({ id }) => id)
        return { target, title: describe(target).title, monitors, activeIds }
      })
    }),
    cancel: store.cancel,
    cancelMany: store.cancelMany,
  }
}
