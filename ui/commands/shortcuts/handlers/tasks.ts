import { canReadTasks } from '@/store/tasks/task-access.ts'
import { resolveProjectFromCandidates } from '../project-target.ts'
import { openingAction, type ShortcutHandlerGroup } from './types.ts'

/** The board of the project in which the person works. */
export const createTaskShortcutHandlers: ShortcutHandlerGroup = (store, target) => ({
  openTaskBoard() {
    const project = resolveProjectFromCandidates(store, target)
    if (!project || !canReadTasks(store.state.settings)) return false
    return openingAction(store, () => store.openTaskBoardPane(project.id))()
  },
})
