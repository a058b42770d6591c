import { createTaskBinding } from '@shared/workspace/pane-binding-factories.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import { deleteTaskDraft } from '@/model/tasks/task-drafts.ts'
import { findPaneNode, isPaneOverlayTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { draftsBeingCreated } from './drafts-being-created.ts'
import type { TaskCommands } from './task-commands.ts'
import type { PaneOverlays } from '../workspace/panes/pane-overlays.ts'
import type { TaskPaneOpeners } from '../workspace/panes/task-pane-openers.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { PaneViewState } from '../workspace/panes/pane-view-state.ts'

/**
 * Creates a task from a draft, and shows it in the draft's pane. If that pane lies above another one, it is closed, and a toast
 * links to the task. Resolves with false if the draft no longer exists.
 */
export async function createTaskFromDraft(
  store: Pick<TaskCommands, 'createTask'> &
    Pick<PaneOverlays, 'dismissPaneOverlay' | 'findPaneAddress'> &
    Pick<TaskPaneOpeners, 'openTaskPane'> & { state: AppState } & Pick<PaneViewState, 'updateTaskPane'>,
  { paneId, projectId, draftId }: { paneId: string; projectId: string; draftId: string },
): Promise<boolean> {
  const { tasks } = store.state
  const draft = tasks.drafts[draftId]
  if (!draft) return false
  const overlay = store.state.paneOverlays.find(({ tab }) => tab.root?.id === paneId)
  draftsBeingCreated.add(draftId)
  const task = await store
    .createTask(projectId, {
      ...draft,
      title: draft.title.trim(),
      body: draft.body.trimEnd(),
      attachments: [...draft.attachments],
    })
    .finally(() => draftsBeingCreated.delete(draftId))
  const pane = findPaneNode(store.state, paneId)
  const binding = pane?.leaf.binding
  // The pane is only used if it still shows the draft.
  if (pane && binding?.kind === 'task' && binding.draftId === draftId) {
    if (isPaneOverlayTabId(pane.tab.id)) store.dismissPaneOverlay(pane.tab.id, true)
    else store.updateTaskPane(paneId, createTaskBinding(projectId, task.id, formatTaskLabel(task)))
  }
  deleteTaskDraft(tasks, draftId)
  if (overlay) {
    const open = () => {
      const source = store.findPaneAddress(overlay.hostPaneId) ?? undefined
      void store.openTaskPane(projectId, task.id, { label: formatTaskLabel(task), source })
    }
    useToastQueue().add({
      title: `Created task #${task.number}`,
      // Longer than usual, because the user may already be writing in the pane below and notice the toast late.
      duration: 10_000,
      actions: [{ label: 'Open task', color: 'neutral', variant: 'outline', onClick: open }],
    })
  }
  return true
}
