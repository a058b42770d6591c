import { toErrorMessage } from '@shared/errors.ts'
import { reactive } from 'vue'
import { applyTaskTimelineChanges } from '@/model/tasks/task-changes.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

export interface TaskCommentReply {
  entryId: string
  pending: boolean
  error: string | null
}
/**
 * By task, the replies that were requested from an agent. Stored outside the task's pane, so that opening the pane again doesn't
 * request one twice.
 */
export const taskCommentReplies = reactive(new Map<string, TaskCommentReply>())

export async function requestTaskCommentReply(
  state: AppState,
  taskId: string,
  entryId: string,
): Promise<void> {
  if (taskCommentReplies.get(taskId)?.pending) return
  taskCommentReplies.set(taskId, { entryId, pending: true, error: null })
  const reply = taskCommentReplies.get(taskId)!
  try {
    const entry = await invokeBackend('reply_to_task_comment', { entryId })
    applyTaskTimelineChanges(state.tasks, { taskId, upserted: [entry], removedIds: [] })
    taskCommentReplies.delete(taskId)
  } catch (error) {
    reply.error = toErrorMessage(error)
  } finally {
    reply.pending = false
  }
}
