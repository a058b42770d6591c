import { createTaskBinding } from '@shared/workspace/pane-binding-factories.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import { deleteTaskDraft } from '@/model/tasks/task-drafts.ts'
import { findPane } from '@/model/workspace/tab-lookup.ts'
import type { Velmora } from '../store-slices.ts'

/** Makes the task that was written, and shows it where it was written. False when there is no draft any more. */
export async function createTaskFromDraft(
  store: Pick<Velmora, 'createTask' | 'state' | 'updateTaskPane'>,
  { paneId, projectId, draftId }: { paneId: string; projectId: string; draftId: string },
): Promise<boolean> {
  const { tasks } = store.state
  const draft = tasks.drafts[draftId]
  if (!draft) return false
  const task = await store.createTask(projectId, {
    ...draft,
    title: draft.title.trim(),
    attachments: [...draft.attachments],
  })
  const binding = findPane(store.state, paneId)?.leaf.binding
  // It may show something else by now.
  if (binding?.kind === 'task' && binding.draftId === draftId)
    store.updateTaskPane(paneId, createTaskBinding(projectId, task.id, formatTaskLabel(task)))
  deleteTaskDraft(tasks, draftId)
  return true
}
