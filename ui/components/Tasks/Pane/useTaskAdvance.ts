/*
 * Works out the next steps that a task can take and runs them from the returned functions, a key
 * handler or the handle registered for the pane. The steps come from the task, its statuses and
 * the inherited settings, and those that access refuses are dropped. Each way of running ends in
 * `run`, which respects the pending state of the task's other changes.
 */
import type { Task, TaskStatus } from '@shared/contract/task-records.ts'
import { inheritedTaskSettings } from '@shared/tasks/effective-settings.ts'
import { computed, type ComputedRef } from 'vue'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { useTaskPaneHandles } from '@/commands/shortcuts/registries.ts'
import {
  resolveSecondaryTaskAdvances,
  resolveTaskAdvance,
  type TaskAdvanceAction,
  taskActionForAdvance,
} from '@/model/tasks/task-advance.ts'
import { spokenTaskState } from '@/model/tasks/task-work-state.ts'
import type { TaskActionAccess } from '../Common/task-action-access.ts'
import { useEffectiveTaskSettings } from '../Common/useEffectiveTaskSettings.ts'
import { useTaskCommentActions } from './useTaskCommentActions.ts'

export interface TaskAdvance {
  action: ComputedRef<TaskAdvanceAction | null>
  secondary: ComputedRef<TaskAdvanceAction[]>
  pending: ComputedRef<boolean>
  advance: () => Promise<boolean>
  runSecondary: (action: TaskAdvanceAction) => Promise<boolean>
  handleKeydown: (event: KeyboardEvent) => void
}

export function useTaskAdvance(of: {
  paneId: string
  task: () => Task
  statuses: () => readonly TaskStatus[]
  access: TaskActionAccess
}): TaskAdvance {
  const { pending, advance } = useTaskCommentActions(of.task)
  const { resolution } = useEffectiveTaskSettings(() => ({ task: of.task() }))
  // Take only the inherited settings. `resolveTaskAdvance` adds the task's own ones.
  const settings = computed(() => inheritedTaskSettings(resolution.value))
  const isAllowed = (action: TaskAdvanceAction) =>
    of.access.allows(...taskActionForAdvance(action, of.task()))
  const action = computed<TaskAdvanceAction | null>(() => {
    const found = resolveTaskAdvance(of.task(), of.statuses(), settings.value)
    return found && isAllowed(found) ? found : null
  })
  // Returns why the next step can't run, or null if it can. A null result implies that
  // `action.value` is set, which `advanceTask` relies on.
  function findObstacle(): string | null {
    if (pending.value) return 'It is being changed'
    if (action.value) return action.value.disabledReason ?? null
    return spokenTaskState(of.task().workflow) ?? 'No next step: choose its status below its title'
  }
  // Tells at once whether a run was started, not whether it succeeded, because the result of `run`
  // isn't awaited.
  function advanceTask(): boolean {
    const canRun = findObstacle() === null
    if (canRun) void run(action.value)
    return canRun
  }
  useTaskPaneHandles().register(of.paneId, { findObstacle, advance: advanceTask })
  // Secondary actions get here without passing `findObstacle`, so the disabled and pending checks
  // are repeated.
  const run = async (chosen: TaskAdvanceAction | null) =>
    !chosen || chosen.disabledReason || pending.value ? false : advance(chosen)
  return {
    action,
    secondary: computed(() =>
      resolveSecondaryTaskAdvances(of.task(), of.statuses(), settings.value).filter(isAllowed),
    ),
    pending,
    advance: () => run(action.value),
    runSecondary: run,
    handleKeydown: useLocalShortcuts('taskPane', { advanceTask }),
  }
}
