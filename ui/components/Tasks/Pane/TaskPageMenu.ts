/*
 * Feeds the menu of a task's card into the menu that the pane offers, without rendering anything.
 * The pane scope gives the tab and pane ids and the board context gives the settings. Both go into
 * the board actions, from which the card menu is built for the current task.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { flattenEffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { defineComponent, type PropType } from 'vue'
import { offerPaneMenu } from '@/components/Workspace/Panes/offer-pane-menu.ts'
import { requirePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import { useTaskBoardContext } from '../Board/task-board-context.ts'
import { useTaskBoardActions } from '../Board/useTaskBoardActions.ts'
import { useTaskCardMenu } from '../Board/useTaskCardMenu.ts'

/** Adds the actions of a task's card to the command palette while the task's page is shown. */
export const TaskPageMenu = defineComponent({
  props: { task: { type: Object as PropType<Task>, required: true } },
  setup(props) {
    const scope = requirePaneScope()
    const projectId = () => props.task.projectId
    const context = useTaskBoardContext(projectId)
    const menuOf = useTaskCardMenu(
      useTaskBoardActions({
        tabId: () => scope.tabId,
        paneId: () => scope.paneId,
        projectId,
        // Passed as a function, so settings that load or change after setup still count when an
        // action runs.
        project: () => flattenEffectiveTaskSettings(context.resolution.value),
      }),
      context,
    )
    offerPaneMenu(() => {
      const { task } = props
      return { id: task.id, kind: 'task', name: formatTaskLabel(task), items: menuOf(task) }
    })
    return () => null
  },
})
