import type { Task } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { isTaskActionAllowed } from '@shared/tasks/task-permissions.ts'
import { until } from '@vueuse/core'
import { computed, type ComputedRef } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import type { TaskAdvanceAction } from '@/model/tasks/task-advance.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { requestTaskCommentReply } from '@/store/tasks/comment-replies.ts'
import { resolveTaskAccess } from '@/store/tasks/task-access.ts'
import { runTaskAdvance } from '@/store/tasks/run-task-advance.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type Done = Promise<boolean>
/** Saves a text. `over` is the text that the person saw and wants to replace. Returns false if nothing was saved. */
export type SaveTaskText = (text: string, attachments: string[], over: string) => Done
/** Changes to the task of a pane, one at a time. Each returns whether it succeeded. Errors are shown. */
export interface TaskWriteActions {
  pending: ComputedRef<boolean>
  /** Renames the task. `over` is the title that the person saw and wants to replace. Errors are thrown instead of shown. */
  rename: (title: string, over: string) => Done
  saveBody: SaveTaskText
  savePlan: SaveTaskText
  setSize: (size: string | null) => Done
  move: (status: string) => Done
  advance: (action: TaskAdvanceAction) => Done
  comment: (body: string, attachments: string[]) => Done
  editComment: (entryId: string, ...text: Parameters<SaveTaskText>) => Done
  deleteComment: (entryId: string) => Done
}

export function useTaskCommentActions(task: () => Task | null): TaskWriteActions {
  const store = useVelmora()
  /** Whether a change is being saved. All components of the pane that change this task share this. */
  const gate = useWorkspaceDraft<boolean>(
    () => {
      const shown = task()
      return shown && ['task', shown.id, shown.projectId, 'writes-pending']
    },
    () => false,
  )

  async function write(operation: (current: Task) => Promise<unknown>): Done {
    const current = task()
    if (!current || gate.value.value) return false
    gate.value.value = true
    try {
      return (await operation(current)) !== null
    } finally {
      gate.clear()
    }
  }
  /** Waits until the current change is saved. `write` would refuse the new one meanwhile. */
  async function writeInTurn(operation: (current: Task) => Promise<unknown>): Done {
    while (gate.value.value) await until(gate.value).toBe(false)
    return write(operation)
  }
  /** Runs an operation without delaying other changes, because an agent may take minutes. */
  async function besideWrites(operation: (current: Task) => Promise<unknown>): Done {
    const current = task()
    return !!current && (await operation(current)) !== null
  }
  let shownError = ''
  /** Runs an operation and shows its error. `what` names the operation if the reason alone wouldn't be clear. */
  async function attempt(
    what: string | null,
    operation: (current: Task) => Promise<unknown>,
    run = write,
  ): Done {
    try {
      const isDone = await run(operation)
      if (shownError && store.state.error === shownError) store.state.error = ''
      return isDone
    } catch (error) {
      const reason = toErrorMessage(error)
      shownError = store.state.error = what ? `Could not ${what}. ${reason}` : reason
      return false
    }
  }
  return {
    pending: computed(() => gate.value.value),
    rename: (title, over) => writeInTurn(({ id }) => store.updateTask(id, { title }, { title: over })),
    saveBody: (body, attachments, over) =>
      attempt(
        'save the description',
        ({ id }) => store.updateTask(id, { body, attachments }, { body: over }),
        writeInTurn,
      ),
    savePlan: (markdown, _, over) =>
      attempt('save the plan', ({ id }) => store.updateTaskPlan(id, markdown, over), writeInTurn),
    setSize: size => attempt('change the size', ({ id }) => store.updateTask(id, { size })),
    move: status => attempt(null, ({ id }) => store.moveTaskWithConfirmation(id, status)),
    advance: action =>
      attempt(
        null,
        ({ id }) => runTaskAdvance(store, id, action),
        action.kind === 'aiCommit' ? besideWrites : write,
      ),
    comment: (body, attachments) =>
      attempt('post the comment', async task => {
        const entry = await store.addTaskComment(task.id, body, attachments)
        const { settings, tasks } = store.state
        const context = { statuses: tasks.statuses, task }
        if (isTaskActionAllowed('discuss', resolveTaskAccess(settings), context))
          void requestTaskCommentReply(store.state, task.id, entry.id)
      }),
    editComment: (entryId, ...text) =>
      attempt('save the comment', () => store.editTaskComment(entryId, ...text), writeInTurn),
    async deleteComment(entryId) {
      const isConfirmed = await askConfirmation({
        title: 'Delete comment?',
        confirmLabel: 'Delete',
        confirmColor: 'error',
      })
      return (
        isConfirmed === true &&
        attempt('delete the comment', () => store.deleteTaskComment(entryId), writeInTurn)
      )
    },
  }
}
