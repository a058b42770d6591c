import type { AutomationDebugRun, AutomationDebugRunSummary } from '@shared/automations/records.ts'
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

const DOCK_RUNS = 10

export interface AutomationRunsView {
  /** The runs of the automation, the newest first. */
  summaries: ComputedRef<AutomationDebugRunSummary[]>
  selectedExecutionId: ComputedRef<string | null>
  selectedRun: ComputedRef<AutomationDebugRun | null>
  runLabel: ComputedRef<string>
  /** Whether the graph is shown without a run. */
  editMode: Ref<boolean>
  selectRun: (executionId: string) => void
  followLatest: () => void
}

/** The runs of an automation, and the one to show: the newest, unless the person has selected another. */
export function mergeAutomationRuns(automationId: () => string | null): AutomationRunsView {
  const store = useVelmora()
  const { automationRuns } = store.state
  const pinned = ref<string | null>(null)
  const editMode = ref(false)

  const summaries = computed(() => automationRuns.byAutomation[automationId() ?? ''] ?? [])
  const listed = computed(() => summaries.value.filter((run, at) => at < DOCK_RUNS || run.heldChain))
  const selectedExecutionId = computed(() => pinned.value ?? summaries.value[0]?.executionId ?? null)
  const selectedRun = computed(() => {
    const run = automationRuns.whole[selectedExecutionId.value ?? '']
    return run?.automationId === automationId() ? run : null
  })
  const runLabel = computed(() => {
    const id = selectedExecutionId.value
    const startedAt = summaries.value.find(({ executionId }) => executionId === id)?.startedAtMs
    const known = startedAt ?? selectedRun.value?.startedAtMs
    return known ? `Run ${new Date(known).toLocaleTimeString()}` : 'Run'
  })
  function show(executionId: string | null): void {
    pinned.value = executionId
    editMode.value = false
  }
  watch(
    automationId,
    id => {
      show(null)
      if (id) void store.refreshAutomationDebugRuns(id)
    },
    { immediate: true },
  )
  // Load the complete runs, as the list also shows their steps.
  const asked = new Set<string>()
  watch(
    () => [selectedExecutionId.value, ...listed.value.map(({ executionId }) => executionId)],
    ids => {
      for (const id of ids) {
        if (!id || automationRuns.whole[id] || asked.has(id)) continue
        asked.add(id)
        void store.loadAutomationDebugRun(id).finally(() => asked.delete(id))
      }
    },
    { immediate: true },
  )
  return {
    summaries: listed,
    selectedExecutionId,
    selectedRun,
    runLabel,
    editMode,
    selectRun: show,
    followLatest: () => show(null),
  }
}
