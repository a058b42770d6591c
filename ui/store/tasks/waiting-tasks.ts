import type { Project } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { countTasksNeedingYou } from '@/model/mobile/task-groups.ts'
import { useVelmora } from '../useVelmora.ts'
import { canReadTasks } from './task-access.ts'

/** Set to the project whose board was opened from a list of waiting tasks. */
export const boardToDecideOn = shallowRef<string | null>(null)

/** Projects with tasks that wait for the user. Loaded before any board is opened. */
export function useWaitingTasks(
  countTasks = countTasksNeedingYou,
): ComputedRef<{ project: Project; count: number }[]> {
  const store = useVelmora()
  const { state } = store
  watch(
    () =>
      state.ready && canReadTasks(state.settings) ? state.data.projects.map(({ id }) => id).join('\n') : '',
    ids => {
      // The statuses are needed to recognise tasks that wait for a review.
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
