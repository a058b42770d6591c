import type { Task } from '@shared/contract/task-records.ts'
import { flattenEffectiveTaskSettings, inheritedTaskSettings } from '@shared/tasks/effective-settings.ts'
import { agentStartIn, newTaskIn } from '@/model/tasks/task-advance.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useEffectiveTaskSettings } from './useEffectiveTaskSettings.ts'

export function useAgentStarts(
  source: () => { task: Task } | { projectId: string; size: string | null },
): (status: string) => string {
  const { tasks } = useVelmora().state
  const { resolution } = useEffectiveTaskSettings(source)
  return status => {
    const of = source()
    // For a task, take only the inherited settings. `agentStartIn` adds the task's own ones.
    const project =
      'task' in of ? inheritedTaskSettings(resolution.value) : flattenEffectiveTaskSettings(resolution.value)
    const task = 'task' in of ? of.task : newTaskIn(of.size)
    return agentStartIn(status, task, { statuses: tasks.statuses, project })
  }
}
