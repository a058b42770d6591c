import type { Project } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { countTasksNeedingYou } from '@/model/mobile/task-groups.ts'
import { useVelmora } from '../useVelmora.ts'
import { canReadTasks } from './task-access.ts'

/** The project whose board somebody opens for what waits there. */
export const boardToDecideOn = shallowRef<string | null>(null)

/** The boards on which something waits for the person, known before anybody opens one. */
export function useWaitingTasks(
  countTasks = countTasksNeedingYou,
): ComputedRef<{ project: Project; count: number }[]> {
  const store = useVelmora()
  const { state } = store
  watch(
    () =>
      state.ready && canReadTasks(state.settings) ? state.data.projects.map(({ id }) => id).join('\n') : '',
    ids => {
      // They tell which tasks wait for a review.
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
