import type { Project } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { countTasksNeedingYou } from '@/model/mobile/task-groups.ts'
import { useVelmora } from '../useVelmora.ts'
import { canReadTasks } from './task-access.ts'

/** The project whose board was opened from a list of tasks that wait for the user. The board then focuses the first of them. */
export const boardToDecideOn = shallowRef<string | null>(null)

/** Returns the projects with tasks that wait for the user. Works before any board is opened. */
export function useWaitingTasks(
  countTasks = countTasksNeedingYou,
): ComputedRef<{ project: Project; count: number }[]> {
  const store = useVelmora()
  const { state } = store
  watch(
    () =>
      state.ready && canReadTasks(state.settings) ? state.data.projects.map(({ id }) => id).join('\n') : '',
    ids => {
      // Without the list of statuses, tasks that wait for a review can't be recognised.
      if (ids) store.ensureTaskStatuses().catch(() => {})
      for (const id of ids.split('\n')) if (id) store.ensureProjectTaskSummaries(id).catch(() => {})
    },
    { immediate: true },
  )
  return computed(() =>
    state.data.projects.flatMap(project => {
      const tasks = state.tasks.summaries?.[project.id]?.tasks ?? []
      const count = countTasks(tasks, state.tasks.statuses)
      return count ? [{ project, count }] : []
    }),
  )
}
