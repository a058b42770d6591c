import type { Task, TaskReviewRecord } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, inject, type InjectionKey, provide, type Ref, ref, watch } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { useKeyedPendingGate } from '@/components/Git/useKeyedPendingGate.ts'
import {
  buildFixFindings,
  canRequestTaskFixes,
  type FixPick,
  fixPickKey,
  type FixPicks,
  initialFixPicks,
  MAX_FIXES,
} from '@/model/tasks/fix-request.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useTaskActionAccessForTask } from '../Common/task-action-access.ts'

/** What the person picks of the latest review to have mended. */
export interface FixRequest {
  active: ComputedRef<boolean>
  instructions: Ref<string>
  selectedCount: ComputedRef<number>
  overLimit: ComputedRef<boolean>
  canSend: ComputedRef<boolean>
  pending: ComputedRef<boolean>
  error: Ref<string | null>
  pickOf: (reportId: string, index: number) => FixPick | null
  updatePick: (reportId: string, index: number, patch: Partial<FixPick>) => void
  send: () => Promise<boolean>
}
interface FixDraft {
  picks: FixPicks
  instructions: string
}
const KEY: InjectionKey<FixRequest> = Symbol('taskFixRequest')
export const injectTaskFixRequest = (): FixRequest | null => inject(KEY, null)

export function useFixRequest(task: () => Task, reports: () => readonly TaskReviewRecord[]): FixRequest {
  const store = useVelmora()
  const access = useTaskActionAccessForTask(task)
  // A new round has other reports, and so picks of its own.
  const path = computed(() => {
    const { id, projectId } = task()
    const ids = reports().map(report => report.id)
    return ['task', id, projectId, 'fix-request', ids.join(' ')]
  })
  const draft = useWorkspaceDraft<FixDraft>(
    () => path.value,
    () => ({ picks: initialFixPicks(reports()), instructions: '' }),
  )
  const gate = useKeyedPendingGate(() => [...path.value, 'pending'])
  const error = ref<string | null>(null)
  let generation = 0
  watch(path, (now, before) => {
    if (now.join() === before.join()) return
    generation++
    error.value = null
  })
  const selectedCount = computed(
    () => Object.values(draft.value.value.picks).filter(({ selected }) => selected).length,
  )
  const count = computed(() => selectedCount.value + (draft.value.value.instructions.trim() ? 1 : 0))
  const overLimit = computed(() => count.value > MAX_FIXES)
  const canSend = computed(() => count.value > 0 && !overLimit.value)

  const request: FixRequest = {
    active: computed(
      () =>
        reports().length > 0 &&
        canRequestTaskFixes(task(), store.state.tasks.statuses) &&
        access.allows('requestFixes'),
    ),
    instructions: computed({
      get: () => draft.value.value.instructions,
      set: instructions => (draft.value.value = { ...draft.value.value, instructions }),
    }),
    selectedCount,
    overLimit,
    canSend,
    pending: computed(() => gate.pending.value),
    error,
    pickOf: (reportId, index) => draft.value.value.picks[fixPickKey(reportId, index)] ?? null,
    updatePick(reportId, index, patch) {
      const { picks, instructions } = draft.value.value
      const key = fixPickKey(reportId, index)
      const pick = picks[key]
      if (pick) draft.value.value = { instructions, picks: { ...picks, [key]: { ...pick, ...patch } } }
    },
    async send() {
      const release = canSend.value ? gate.start() : null
      if (!release) return false
      const own = generation
      const { picks, instructions } = draft.value.value
      const clear = draft.captureClear()
      error.value = null
      try {
        await store.requestTaskFixes(task().id, buildFixFindings(reports(), picks, instructions))
        if (own === generation) clear()
        return true
      } catch (failure) {
        if (own === generation) error.value = toErrorMessage(failure)
        return false
      } finally {
        release()
      }
    },
  }
  provide(KEY, request)
  return request
}
