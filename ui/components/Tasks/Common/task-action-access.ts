import type { Task } from '@shared/contract/task-records.ts'
import {
  flattenEffectiveTaskSettings,
  type FlatTaskSettings,
  inheritedTaskSettings,
} from '@shared/tasks/effective-settings.ts'
import {
  isTaskActionAllowed,
  missingTaskActionPermissions,
  type TaskAccess,
  type TaskAction,
  type TaskActionContext,
} from '@shared/tasks/task-permissions.ts'
import { type ComputedRef, inject, type InjectionKey, provide } from 'vue'
import { useTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type TaskSettingsSource, useEffectiveTaskSettings } from './useEffectiveTaskSettings.ts'

type Extra = Partial<TaskActionContext>
export interface TaskActionAccess {
  access: ComputedRef<TaskAccess>
  canRead: ComputedRef<boolean>
  canWrite: ComputedRef<boolean>
  allows: (action: TaskAction, extra?: Extra) => boolean
  missing: (action: TaskAction, extra?: Extra) => string[]
}
const ACCESS: InjectionKey<TaskActionAccess> = Symbol('taskActionAccess')

export function provideTaskActionAccess({
  projectId,
  task = () => null,
  project,
}: {
  projectId: () => string | null
  task?: () => Task | null
  project: () => FlatTaskSettings | null
}): TaskActionAccess {
  const store = useVelmora()
  const { access, canRead, canWrite } = useTaskAccess(store)
  const contextWith = (extra: Extra = {}): TaskActionContext => {
    const { statuses, byProject } = store.state.tasks
    const id = projectId()
    return {
      statuses,
      task: task(),
      project: project(),
      // Calculated only when it is read. Only paired devices need it, and a board has many cards.
      get projectTasks() {
        return id ? Object.values(byProject[id]?.byId ?? {}) : null
      },
      ...extra,
    }
  }
  const provided: TaskActionAccess = {
    access,
    canRead,
    canWrite,
    allows: (action, extra) => isTaskActionAllowed(action, access.value, contextWith(extra)),
    missing: (action, extra) => missingTaskActionPermissions(action, access.value, contextWith(extra)),
  }
  provide(ACCESS, provided)
  return provided
}
const useProvidedTaskActionAccess = (): TaskActionAccess | null => inject(ACCESS, null)

export function useTaskActionAccess(source: () => TaskSettingsSource | null): TaskActionAccess {
  const store = useVelmora()
  const { access } = useTaskAccess(store)
  // Only paired devices need the settings, to check what they may do.
  const { resolution } = useEffectiveTaskSettings(() => (access.value.remote ? source() : null))
  const taskOf = () => {
    const of = source()
    return of && 'task' in of ? of.task : null
  }
  return provideTaskActionAccess({
    projectId: () => {
      const of = source()
      return of && ('task' in of ? of.task.projectId : of.projectId)
    },
    task: taskOf,
    project: () =>
      taskOf() ? inheritedTaskSettings(resolution.value) : flattenEffectiveTaskSettings(resolution.value),
  })
}
export function useTaskActionAccessForTask(task: () => Task): TaskActionAccess {
  return useProvidedTaskActionAccess() ?? useTaskActionAccess(() => ({ task: task() }))
}
