import type { DropdownMenuItem } from '@nuxt/ui'
import type { Task } from '@shared/contract/task-records.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { findTaskByRef, formatTaskRef } from '@/model/tasks/task-display.ts'
import { copyText } from '@/platform/clipboard.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useOpenTaskRouting } from '@/store/workspace/routing/open-task-routing.ts'
import { useTaskAiActions } from './useTaskAiActions.ts'

/** Context menu of a task reference in a text. */
export function useTaskRefMenu(): (task: Task) => DropdownMenuItem[][] {
  const toItems = useMenuItems()
  const routing = useOpenTaskRouting()
  const scope = usePaneScope()
  const aiItems = useTaskAiActions()

  return task => {
    const { id, number, projectId } = task
    const reference = { projectId, taskId: id }
    const [open = [], copy = []] = toItems<() => unknown>(
      [
        [
          {
            label: `Open task #${number}`,
            icon: 'i-lucide-circle-dot',
            opensPane: true,
            action: () => routing.openTask(reference, scope),
          },
          ...routing.resolveOpenTaskTargets(reference, scope).map(target => ({
            label: `Open in ${target.host.label}`,
            icon: 'i-lucide-panel-right',
            opensPane: true,
            action: () => routing.openTaskIn(reference, target, scope),
          })),
          {
            label: 'Open in new tab',
            icon: 'i-lucide-square-plus',
            opensPane: true,
            action: () => routing.openTaskIn(reference, 'pane', scope),
          },
        ],
        [
          {
            label: 'Copy reference',
            icon: 'i-lucide-hash',
            action: () => copyText(formatTaskRef(task)),
          },
        ],
      ],
      run => run(),
    )
    return [open, aiItems(task), copy].filter(group => group.length)
  }
}

/** The context menu for a clicked element; empty if it isn't a reference to a known task. */
export function useTaskRefActions(): (element: Element) => DropdownMenuItem[][] {
  const { state } = useVelmora()
  const menuOf = useTaskRefMenu()
  return element => {
    const named = element.closest<HTMLElement>('[data-task-ref]')
    const task = findTaskByRef(state.tasks, named?.dataset.taskRef)
    return task ? menuOf(task) : []
  }
}
