/*
 * Holds the review findings that a person picks for fixing, plus free instructions, and sends them
 * as one request. Both are workspace drafts whose paths are built from the task and its reports.
 * The request is provided to descendants, which read it with `injectTaskFixRequest` and get null
 * where none is provided. Sending passes a gate keyed below the path of the picks.
 */
import type { Task, TaskReviewRecord } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, inject, type InjectionKey, provide, type Ref, ref, watch } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { useKeyedPendingGate } from '@/components/Git/useKeyedPendingGate.ts'
import {
  buildFixFindings,
  canRequestTaskFixes,
  fixDraftPath,
  type FixPick,
  fixPickKey,
  type FixPicks,
  initialFixPicks,
  MAX_FIXES,
} from '@/model/tasks/fix-request.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useTaskActionAccessForTask } from '../Common/task-action-access.ts'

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
const KEY: InjectionKey<FixRequest> = Symbol('taskFixRequest')
export const injectTaskFixRequest = (): FixRequest | null => inject(KEY, null)

export function useFixRequest(task: () => Task, reports: () => readonly TaskReviewRecord[]): FixRequest {
  const store = useVelmora()
  const access = useTaskActionAccessForTask(task)
  const path = computed(() => fixDraftPath('fix-picks', task(), reports()))
  const picksDraft = useWorkspaceDraft<FixPicks>(
    () => path.value,
    () => initialFixPicks(reports()),
  )
  const instructionsDraft = useWorkspaceDraft<string>(
    () => fixDraftPath('fix-instructions', task(), reports()),
    () => '',
  )
  const [picks, instructions] = [picksDraft.value, instructionsDraft.value]
  const gate = useKeyedPendingGate(() => [...path.value, 'pending'])
  const error = ref<string | null>(null)
  // Counts changes of the draft path, so that `send` can tell whether its error still belongs to
  // what is shown.
  let generation = 0
  watch(path, (now, before) => {
    // The path can be a new array with the same parts. Without this comparison, such an update
    // would clear an error that still applies.
    if (now.join() === before.join()) return
    generation++
    error.value = null
  })
  const selectedCount = computed(() => Object.values(picks.value).filter(({ selected }) => selected).length)
  // Instructions that aren't blank count as one more fix: two selected findings plus a text give
  // 3. Blank instructions with nothing selected give 0, which can't be sent.
  const count = computed(() => selectedCount.value + (instructions.value.trim() ? 1 : 0))
  const overLimit = computed(() => count.value > MAX_FIXES)
  const canSend = computed(() => count.value > 0 && !overLimit.value)

  const request: FixRequest = {
    active: computed(
      () =>
        reports().length > 0 &&
        canRequestTaskFixes(task(), store.state.tasks.statuses) &&
        access.allows('requestFixes'),
    ),
    instructions,
    selectedCount,
    overLimit,
    canSend,
    pending: computed(() => gate.pending.value),
    error,
    pickOf: (reportId, index) => picks.value[fixPickKey(reportId, index)] ?? null,
    updatePick(reportId, index, patch) {
      const key = fixPickKey(reportId, index)
      const pick = picks.value[key]
      // A key without a pick is ignored, so a patch can't create an incomplete one.
      if (pick) picks.value = { ...picks.value, [key]: { ...pick, ...patch } }
    },
    async send() {
      const release = canSend.value ? gate.start() : null
      if (!release) return false
      const own = generation
      // Captured before the wait, while the drafts still belong to what is being sent. They run
      // only after success, so a failed request keeps the picks and instructions.
      const clears = [picksDraft.captureClear(), instructionsDraft.captureClear()]
      error.value = null
      try {
        await store.requestTaskFixes(task().id, buildFixFindings(reports(), picks.value, instructions.value))
        for (const clear of clears) clear()
        return true
      } catch (failure) {
        // If the path changed during the request, the error isn't shown beside other reports, but
        // the result is still false.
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
