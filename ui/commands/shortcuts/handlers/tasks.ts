import { attempt } from '@/store/app/attempt.ts'
import { canReadTasks } from '@/store/tasks/task-access.ts'
import { forwardTo } from '../command-offer.ts'
import { onActiveProject } from '../../active-project.ts'
import { useTaskPaneHandles } from '../registries.ts'
import type { ShortcutHandlerGroup } from './types.ts'

export const createTaskShortcutHandlers: ShortcutHandlerGroup = (store, target) => ({
  openTaskBoard() {
    if (!canReadTasks(store.state.settings)) return false
    return onActiveProject(store, ({ id }) => attempt(store.state, () => store.openTaskBoardPane(id)))()
  },
  advanceTask: forwardTo(() => {
    const task = useTaskPaneHandles().get(target.getVisiblePane()?.paneId)
    const offer = () => ({ obstacle: task!.findObstacle() ?? undefined })
    return task && Object.assign(() => task.advance(), { offer })
  }),
})
