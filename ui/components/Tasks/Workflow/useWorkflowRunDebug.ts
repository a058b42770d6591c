/*
 * Opens the debug view of the workflow run that a task refers to. The run is loaded into the
 * store, read back from there and passed to the modal with its automation's name. The result is
 * false if the task has no run or the store holds no record after loading.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { useAutomationDebugRunsModal } from '@/components/Automations/Runs/useAutomationDebugRunsModal.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useWorkflowRunDebug(): { openTaskRun: (task: Task) => Promise<boolean> } {
  const store = useVelmora()
  const { state } = store
  const { showAutomationDebugRuns } = useAutomationDebugRunsModal()
  return {
    async openTaskRun({ workflow: { runId: executionId } }) {
      if (!executionId) return false
      await store.loadAutomationDebugRun(executionId)
      const run = state.automationRuns.whole[executionId]
      if (!run) {
        state.error = 'This run has no debug record'
        return false
      }
      const { automationId } = run
      const automationName =
        state.data.automations.find(({ id }) => id === automationId)?.name ?? 'Built-in workflow'
      await showAutomationDebugRuns({ automationId, automationName, executionId })
      return true
    },
  }
}
