/*
 * Deletes tasks and comments in two stages. The backend first deletes them as a batch that can be
 * restored, and a toast offers Undo for it. When the toast ends, `finalize` clears the unsent
 * texts and purges the batch for good, unless the batch is to be kept. Undo goes through the
 * restore commands, which put the replies back into the state.
 */
import { attempt } from '../app/attempt.ts'
import type { Task, TaskTimelineEntry } from '@shared/contract/task-records.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import type { AppState } from '@/model/app/app-state.ts'
import {
  applyTaskTimelineChanges,
  findTaskById,
  removeLoadedTask,
  upsertLoadedTask,
} from '@/model/tasks/task-changes.ts'
import { describeShelved } from '@/model/tasks/shelved-parts.ts'
import { describeTask } from '@/model/tasks/task-display.ts'
import { tasksBelow } from '@/model/tasks/task-relations.ts'
import { invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import type { ShowUndoToast } from '../app/undo-toasts.ts'
import { clearWorkspaceDraftsForResource } from '../workspace/drafts/shared-drafts.ts'
import type { DraftPath } from '../workspace/drafts/workspace-drafts.ts'
import { bringBack } from './released-tasks.ts'

interface Deleted {
  batchId: string
}
export interface TaskDeletion {
  deleteTask: (taskId: string, options?: { deleteChildren?: boolean }) => Promise<Deleted>
  deleteTaskComment: (entryId: string) => Promise<Deleted>
  restoreTaskBatch: (batchId: string) => Promise<Task[]>
  restoreTaskComment: (entryId: string) => Promise<TaskTimelineEntry>
  purgeDeletedTasks: (batchId: string) => Promise<void>
  offerTaskDeletionUndo: (title: string, reply: Deleted) => void
  /** When an agent's new plan has deleted sub-tasks, shows a toast that can restore them. */
  offerSlicePlanDeletionUndo: (taskId: string, entries: readonly TaskTimelineEntry[]) => void
}

export function createTaskDeletion(state: AppState, showUndoToast: ShowUndoToast): TaskDeletion {
  const { tasks } = state

  interface Offer {
    title: string
    description?: string
    batchId: string
    undo: () => unknown
    /** Unsent texts about the deleted item. They are deleted when the toast disappears, so that Undo can restore them. */
    drafts?: readonly DraftPath[]
    /** Whether the deleted tasks are kept after the toast is gone. Those deleted by a plan can be restored later. */
    keep?: boolean
  }
  function offerDeletionUndo({ title, description = '', batchId, undo, drafts = [], keep }: Offer): void {
    showUndoToast({
      title,
      description,
      icon: 'lucide:trash-2',
      undo,
      finalize() {
        // For a kept batch, neither the drafts nor the deleted tasks are removed.
        if (keep) return
        drafts.forEach(clearWorkspaceDraftsForResource)
        // `deletion` is declared further down. That works because this runs only when a toast
        // ends, long after the object exists.
        void deletion.purgeDeletedTasks(batchId)
      },
    })
  }
  const deletion: TaskDeletion = {
    async deleteTask(taskId, { deleteChildren = false } = {}) {
      // The task and the ids below it are collected before the command, because the description,
      // the drafts and Undo need them after the task has left the state.
      const task = findTaskById(tasks, taskId)
      const { byId = {} } = (task && tasks.byProject[task.projectId]) ?? {}
      const ids = [taskId, ...(task && deleteChildren ? tasksBelow(task, byId) : [])]
      const reply = await invokeBackend('delete_task', { taskId, deleteChildren })
      removeLoadedTask(tasks, taskId)
      const { batchId } = reply
      async function undo(): Promise<void> {
        const restore = () => deletion.restoreTaskBatch(batchId)
        // Without the former task, the tasks it blocked can't be found, so the batch is restored
        // without a message about agents.
        if (!task) {
          await restore()
          return
        }
        const news = await bringBack(state, task, restore)
        if (news)
          useToastQueue().add({
            title: `#${task.number} is back`,
            description: news,
            icon: 'i-lucide-undo-2',
          })
      }
      const drafts = ids.map((id): DraftPath => ['task', id])
      // The first id is the task itself, so four ids mean three sub-tasks. If the sub-tasks aren't
      // deleted, the list has one id and nothing is added.
      const below = ids.length > 1 ? ` and ${pluralizeCount(ids.length - 1, 'sub-task')}` : ''
      const description = `${describeTask(task)}${below}`
      offerDeletionUndo({ title: 'Task deleted', description, batchId, undo, drafts })
      return reply
    },
    async deleteTaskComment(entryId) {
      // Finds the draft of an edit to this comment. This has to happen before the entry is removed
      // from the timelines, which are the only link from it to its task here.
      const drafts = Object.entries(tasks.timelines).flatMap(([taskId, { entries }]): DraftPath[] => {
        const task = entries.some(({ id }) => id === entryId) && findTaskById(tasks, taskId)
        return task ? [['task', taskId, task.projectId, 'comment', entryId]] : []
      })
      const reply = await invokeBackend('delete_task_comment', { entryId })
      // The caller gives no task, so the entry is removed from every loaded timeline; those
      // without it have nothing to lose.
      for (const taskId of Object.keys(tasks.timelines))
        applyTaskTimelineChanges(tasks, { taskId, upserted: [], removedIds: [entryId] })
      const undo = () => deletion.restoreTaskComment(entryId)
      offerDeletionUndo({ title: 'Comment deleted', batchId: reply.batchId, undo, drafts })
      return reply
    },
    async restoreTaskBatch(batchId) {
      const restored = await invokeBackend('restore_task_batch', { batchId })
      for (const task of restored) upsertLoadedTask(tasks, task)
      return restored
    },
    async restoreTaskComment(entryId) {
      const entry = await invokeBackend('restore_task_comment', { entryId })
      applyTaskTimelineChanges(tasks, { taskId: entry.taskId!, upserted: [entry], removedIds: [] })
      return entry
    },
    async purgeDeletedTasks(batchId) {
      await attempt(state, invokeBackend('purge_deleted_tasks', { batchId }))
    },
    // No drafts are passed, so the end of this toast purges the tasks but clears no unsent texts.
    offerTaskDeletionUndo: (title, { batchId }) =>
      offerDeletionUndo({ title, batchId, undo: () => deletion.restoreTaskBatch(batchId) }),
    offerSlicePlanDeletionUndo(taskId, entries) {
      for (const { event } of entries) {
        if (event?.kind !== 'slicePlanResolved') continue
        const shelved = describeShelved(event.shelved)
        // Sub-tasks that were put aside are reported separately and without Undo. One event can
        // lead to both toasts.
        if (shelved)
          useToastQueue().add({
            title: 'Sub-tasks put aside',
            description: shelved,
            icon: 'i-lucide-archive',
          })
        // Without a batch there is nothing to restore, so the event gets no Undo toast.
        if (!event.deletionBatchId) continue
        // The constant keeps the narrowed type inside the `undo` closure, where a check on the
        // event's property would no longer count.
        const batchId = event.deletionBatchId
        offerDeletionUndo({
          title: `Re-plan deleted ${pluralizeCount(event.deleted, 'sub-task')}`,
          description: describeTask(findTaskById(tasks, taskId)),
          batchId,
          undo: () => deletion.restoreTaskBatch(batchId),
          keep: true,
        })
      }
    },
  }
  return deletion
}
