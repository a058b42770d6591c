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
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { noteUndoEnd, type ShowUndoToast } from '../app/undo-toasts.ts'
import { clearWorkspaceDraftsForResource } from '../workspace/drafts/shared-drafts.ts'

interface Deleted {
  batchId: string
}
export interface TaskDeletion {
  deleteTask: (taskId: string, options?: { deleteChildren?: boolean }) => Promise<Deleted>
  deleteTaskComment: (entryId: string) => Promise<Deleted>
  restoreTaskBatch: (batchId: string) => Promise<Task[]>
  restoreTaskComment: (entryId: string) => Promise<TaskTimelineEntry>
  purgeDeletedTasks: (batchId: string) => Promise<void>
  /** For a deletion that was made elsewhere. */
  offerTaskDeletionUndo: (title: string, reply: Deleted) => void
  /** Planning anew may have deleted sub-tasks. */
  offerSlicePlanDeletionUndo: (taskId: string, entries: readonly TaskTimelineEntry[]) => void
}

const describe = (task: Task | null) => (task ? `#${task.number} ${task.title}` : '')

export function createTaskDeletion(state: AppState, showUndoToast: ShowUndoToast): TaskDeletion {
  const { tasks } = state

  interface Offer {
    title: string
    description?: string
    batchId: string
    undo: () => unknown
    /** What planning deleted can come back later, too. */
    keep?: boolean
  }
  function offerDeletionUndo({ title, description = '', batchId, undo, keep }: Offer): void {
    const at = performance.now()
    showUndoToast({
      title,
      description,
      icon: 'lucide:trash-2',
      undo,
      finalize() {
        if (keep) return
        const what = [title, description].filter(Boolean).join(': ')
        noteUndoEnd(state, { at, title: 'Too late to undo', description: `${what}.` })
        void deletion.purgeDeletedTasks(batchId)
      },
    })
  }
  const forgetComment = (taskId: string, projectId: string, entryId: string) =>
    clearWorkspaceDraftsForResource(['task', taskId, projectId, 'comment', entryId])

  const deletion: TaskDeletion = {
    async deleteTask(taskId, { deleteChildren = false } = {}) {
      const task = findTaskById(tasks, taskId)
      const reply = await invokeBackend('delete_task', { taskId, deleteChildren })
      clearWorkspaceDraftsForResource(['task', taskId])
      removeLoadedTask(tasks, taskId)
      const { batchId } = reply
      const undo = () => deletion.restoreTaskBatch(batchId)
      offerDeletionUndo({ title: 'Task deleted', description: describe(task), batchId, undo })
      return reply
    },
    async deleteTaskComment(entryId) {
      const reply = await invokeBackend('delete_task_comment', { entryId })
      for (const [taskId, { entries }] of Object.entries(tasks.timelines)) {
        if (!entries.some(({ id }) => id === entryId)) continue
        const task = findTaskById(tasks, taskId)
        if (task) forgetComment(taskId, task.projectId, entryId)
        applyTaskTimelineChanges(tasks, { taskId, upserted: [], removedIds: [entryId] })
      }
      const undo = () => deletion.restoreTaskComment(entryId)
      offerDeletionUndo({ title: 'Comment deleted', batchId: reply.batchId, undo })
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
    offerTaskDeletionUndo: (title, { batchId }) =>
      offerDeletionUndo({ title, batchId, undo: () => deletion.restoreTaskBatch(batchId) }),
    offerSlicePlanDeletionUndo(taskId, entries) {
      for (const { event } of entries) {
        if (event?.kind !== 'slicePlanResolved' || !event.deletionBatchId) continue
        const batchId = event.deletionBatchId
        offerDeletionUndo({
          title: `Re-plan deleted ${pluralizeCount(event.deleted, 'sub-task')}`,
          description: describe(findTaskById(tasks, taskId)),
          batchId,
          undo: () => deletion.restoreTaskBatch(batchId),
          keep: true,
        })
      }
    },
  }
  return deletion
}
