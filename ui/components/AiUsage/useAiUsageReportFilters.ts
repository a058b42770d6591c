import { buildUsageRange } from '@shared/ai-usage/usage-days.ts'
import type { AiUsageQuery, AiUsageReport } from '@shared/contract/ai-usage.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { getUsageProjectLabel } from '@/model/ai-usage/texts.ts'
import { getAgentNameAndBadge } from '@/model/ai-usage/usage-levels.ts'
import { useAiUsage } from '@/store/ai-usage/ai-usage-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const ALL = '*'
/** Minimum delay between two reports, since usage changes constantly while an agent works. */
const REFETCH_MS = 2000
export type UsageRange = '1' | '7' | '30'
export interface FilterOption {
  label: string
  value: string
}

export interface AiUsageReportFilters {
  range: Ref<UsageRange>
  project: Ref<string>
  provider: Ref<string>
  open: ComputedRef<boolean>
  report: Readonly<Ref<AiUsageReport | null>>
  query: Readonly<Ref<AiUsageQuery>>
  projects: ComputedRef<FilterOption[]>
  providers: ComputedRef<FilterOption[]>
  providerIds: ComputedRef<string[]>
  refresh: () => Promise<void>
}

export function useAiUsageReportFilters(): AiUsageReportFilters {
  const { state } = useVelmora()
  const { aiUsageEnabled, aiUsageToday, fetchAiUsageReport, trackedUsageProviders } = useAiUsage()
  const range = ref<UsageRange>('30')
  const [project, provider] = [ref(ALL), ref(ALL)]
  const open = computed(() => state.usageDetailsOpen && aiUsageEnabled.value)
  const report = shallowRef<AiUsageReport | null>(null)
  const query = shallowRef<AiUsageQuery>(buildUsageRange(30))
  const seenRoots = ref<string[]>([])
  const seenProviders = ref<string[]>([])
  const addTo = (list: Ref<string[]>, values: readonly string[]) =>
    (list.value = [...new Set([...list.value, ...values])])
  function noteSeen({ byModel, byProject, days }: AiUsageReport): void {
    addTo(
      seenRoots,
      byProject.flatMap(({ projectRoot }) => projectRoot || []),
    )
    const ofDays = days.flatMap(({ byProvider }) => byProvider.map(([id]) => id))
    addTo(seenProviders, [...byModel.map(({ providerId }) => providerId), ...ofDays])
  }

  let request = 0
  let lastWhole = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  async function refresh(): Promise<void> {
    if (!open.value || !state.ready) return
    const own = ++request
    const isCurrent = () => own === request && open.value
    const days = buildUsageRange(Number(range.value))
    const key = `${days.fromMs}-${days.toMs}`
    const isWhole = project.value === ALL && provider.value === ALL
    const next: AiUsageQuery = {
      ...days,
      ...(project.value !== ALL && { projectRoot: project.value }),
      ...(provider.value !== ALL && { providerId: provider.value }),
    }
    if (!isWhole && lastWhole !== key) {
      // The filters offer the projects and providers of an unfiltered report, so load that first.
      const whole = await fetchAiUsageReport(days)
      if (!isCurrent()) return
      if (whole) {
        noteSeen(whole)
        lastWhole = key
      }
    }
    const found = await fetchAiUsageReport(next)
    if (!found || !isCurrent()) return
    report.value = found
    query.value = next
    noteSeen(found)
    if (isWhole) lastWhole = key
  }
  function stop(): void {
    clearTimeout(timer)
    request++
  }
  watch(
    [open, () => state.ready, range, project, provider],
    () => {
      stop()
      if (open.value) void refresh()
    },
    { immediate: true },
  )
  watch(aiUsageToday, () => {
    lastWhole = ''
    clearTimeout(timer)
    if (open.value) timer = setTimeout(() => void refresh(), REFETCH_MS)
  })
  onScopeDispose(stop)

  const providerIds = computed(() => [...new Set([...trackedUsageProviders.value, ...seenProviders.value])])
  return {
    range,
    project,
    provider,
    open,
    report,
    query,
    projects: computed(() => [
      { label: 'All projects', value: ALL },
      ...seenRoots.value.map(value => ({ label: getUsageProjectLabel(value, state.data.projects), value })),
    ]),
    providers: computed(() => [
      { label: 'All providers', value: ALL },
      ...providerIds.value.map(value => ({
        label: getAgentNameAndBadge(value, state.availableAgents).name,
        value,
      })),
    ]),
    providerIds,
    refresh,
  }
}
