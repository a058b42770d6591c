import type { GitLogCommit } from '@shared/contract/git.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { isOwnWorktree } from '@shared/project-envs.ts'
import { isTaskActionAllowed } from '@shared/tasks/task-permissions.ts'
import { statusOfRole } from '@shared/tasks/workflow-rules.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { formatTaskRef } from '@/model/tasks/task-display.ts'
import type { Toast } from '@/platform/toast-queue.ts'
import { attempt } from '@/store/app/attempt.ts'
import { useGitOutcomeToasts } from '@/store/git/git-action-outcome.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { canReadTasks, resolveTaskAccess } from '@/store/tasks/task-access.ts'
import { takeWantedCompletion } from '@/store/tasks/wanted-completions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Finds the task of a worktree. Its title is proposed as the merge message, and the task can be completed after the merge. */
export function useWorktreeMergeTask(worktreePath: () => string): {
  defaultMessage: ComputedRef<string | null>
  /** Searches the task again, which may have been linked to the worktree after the form was opened. */
  findLate: () => Promise<void>
  /**
   * Reports the merge in a toast, which offers to complete the task. If the worktree couldn't be deleted, the toast says why and
   * offers to delete it.
   */
  tellMerged: (
    into: string,
    worktree: {
      projectId: string
      path: string
      keptFor: string | null
      /** The last merged commit of the worktree, not counting the one that the merge made from uncommitted changes. */
      work: GitLogCommit | null
    },
  ) => void
} {
  const store = useVelmora()
  const { state } = store
  const { tell } = useGitOutcomeToasts()
  const found = shallowRef<Task | null>(null)
  /** Whether the person has made the worktree, and not Orvo. Read before the merge, which may delete it. */
  let isTheirs = false
  const findPath = () => (canReadTasks(state.settings) ? worktreePath() : '')
  async function find(path: string): Promise<void> {
    found.value = null
    const task = path ? await store.findTaskForWorktree(path).catch(() => null) : null
    if (!task || path !== worktreePath()) return
    found.value = task
    // Load the tasks of the project now. Completing the task after the merge needs them.
    await store.ensureProjectTasks(task.projectId).catch(() => {})
  }
  watch(findPath, find, { immediate: true })

  return {
    async findLate() {
      const { worktree } = store.getGitLinkedWorktreeForPath(worktreePath()) ?? {}
      isTheirs = worktree !== undefined && !isOwnWorktree(worktree)
      if (!found.value) await find(findPath())
    },
    defaultMessage: computed(
      () => found.value && `Merge ${formatTaskRef(found.value)}: ${found.value.title}`,
    ),
    tellMerged(into, { keptFor, path, projectId, work }) {
      const isGone = !store.getGitLinkedWorktrees(projectId).some(known => known.path === path)
      const deleted = isGone && isTheirs ? `The folder ${path} is deleted.` : undefined
      const news = keptFor ? `The worktree stays, as ${keptFor}.` : deleted
      const remove: Toast['actions'] =
        keptFor && hasRemoteControlPermission(state.settings, 'allowDiskCleanup')
          ? [
              {
                label: 'Delete worktree…',
                color: 'neutral',
                variant: 'outline',
                onClick: () => void store.deleteGitWorktree(projectId, path),
              },
            ]
          : []
      const { statuses } = state.tasks
      const done = statusOfRole(statuses, 'done')
      const task = found.value && (findTaskById(state.tasks, found.value.id) ?? found.value)
      const context = task && done && task.status !== done.id && { statuses, task, status: done.id }
      if (!context || !isTaskActionAllowed('move', resolveTaskAccess(state.settings), context))
        return tell('success', 'git-merge', `Merged into ${into}`, news ?? task?.title, remove)
      let isDone = false
      const move = () =>
        attempt(state, async () => (isDone = !!(await store.moveTaskWithConfirmation(task.id, done.id))))
      const offer: Toast['actions'] = [
        {
          label: `Move #${task.number} to Done`,
          color: 'neutral',
          variant: 'outline',
          onClick: () => void move(),
        },
      ]
      const tellEnd = () => {
        const title = `Merged ${isDone ? 'and completed ' : ''}${formatTaskRef(task)}`
        tell('success', 'git-merge', title, news ?? task.title, [...(isDone ? [] : offer), ...remove])
      }
      if (takeWantedCompletion(task.id, into, work)) void move().then(tellEnd)
      else tellEnd()
    },
  }
}
