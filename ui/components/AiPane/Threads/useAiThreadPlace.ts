/*
 * Derives the workspace and the linked task of a thread from its summary, as computed values that
 * follow the store.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { computed, type ComputedRef } from 'vue'
import {
  type ThreadTaskInfo,
  threadTaskInfo,
  type ThreadWorkspaceInfo,
  threadWorkspaceInfo,
} from '@/model/ai/threads/thread-info.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useAiThreadPlace(summary: () => AiThreadSummary): {
  gitMeta: ComputedRef<ThreadWorkspaceInfo | null>
  task: ComputedRef<ThreadTaskInfo | null>
} {
  const { getProjectForCwd, state } = useVelmora()
  const { git, tasks } = state
  return {
    gitMeta: computed(() =>
      threadWorkspaceInfo(summary(), {
        getProjectForCwd,
        linkedWorktrees: git.linkedWorktrees,
        // The summary of a repository snapshot comes first. The plain checkout is only used if
        // there is none.
        checkoutOf: id => git.repoSnapshots[id]?.summary ?? git.checkouts[id],
      }),
    ),
    task: computed(() =>
      threadTaskInfo(summary().link, taskId => {
        // A task that isn't found is passed on without a label. If no status has the task's status
        // id, the label is null.
        const task = findTaskById(tasks, taskId)
        return (
          task && { ...task, statusLabel: tasks.statuses.find(({ id }) => id === task.status)?.label ?? null }
        )
      }),
    ),
  }
}
