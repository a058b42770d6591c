import type { TasksEvents } from '@shared/contract/tasks.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import type { WorkspaceSelectors } from '../workspace/base/workspace-selectors.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'

/**
 * Shows a toast for a task that no agent could begin to work on, unless the user sees its board or the task itself. There is no
 * thread in the inbox that would say so.
 */
export function tellUnstartedTask(
  store: Pick<WorkspaceSelectors, 'getPaneBinding' | 'visiblePaneIds'> & Pick<PaneOpeners, 'openTaskPane'>,
  { body, projectId, taskId, title }: TasksEvents['task:notification'],
): void {
  const isShown = [...store.visiblePaneIds.value].some(id => {
    const binding = store.getPaneBinding(id)
    const isAboutTasks =
      binding?.kind === 'taskBoard' || (binding?.kind === 'task' && binding.taskId === taskId)
    return isAboutTasks && binding.projectId === projectId
  })
  if (isShown) return
  const open = () => void store.openTaskPane(projectId, taskId)
  useToastQueue().add({
    id: `unstarted-task:${taskId}`,
    title: `${title} couldn't start`,
    description: body,
    icon: 'i-lucide-circle-alert',
    color: 'error',
    // The user may be away.
    duration: 0,
    actions: [{ label: 'Open task', color: 'neutral', variant: 'outline', onClick: open }],
  })
}
