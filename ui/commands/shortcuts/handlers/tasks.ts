import { canReadTasks } from '@/store/tasks/task-access.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** The board of the project in which the person works. */
export const createTaskShortcutHandlers: ShortcutHandlerGroup = (store, target) => ({
  openTaskBoard() {
    const { projects } = store.state.data
    const projectId =
      target.getActivePaneProjectId() ??
      store.activeSpace.value ??
      (projects.length === 1 ? projects[0]!.id : null)
    if (!projectId || !canReadTasks(store.state.settings)) return false
    void store.openTaskBoardPane(projectId)
    return true
  },
})
