import { canReadTasks } from '@/store/tasks/task-access.ts'
import { forwardTo } from '../command-offer.ts'
import { resolveProjectFromCandidates } from '../../active-project.ts'
import { useTaskPaneHandles } from '../registries.ts'
import { handledAction, type ShortcutHandlerGroup } from './types.ts'

export const createTaskShortcutHandlers: ShortcutHandlerGroup = (store, target) => ({
  openTaskBoard() {
    const project = resolveProjectFromCandidates(store)
    if (!project || !canReadTasks(store.state.settings)) return false
    return handledAction(store, () => store.openTaskBoardPane(project.id))()
  },
  advanceTask: forwardTo(() => {
    const task = useTaskPaneHandles().get(target.getVisiblePane()?.paneId)
    const offer = () => ({ obstacle: task!.findObstacle() ?? undefined })
    return task && Object.assign(() => task.advance(), { offer })
  }),
})
