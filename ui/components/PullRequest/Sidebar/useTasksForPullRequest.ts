/*
 * Lists the tasks linked to a pull request, read from the store and kept up to date with the tasks
 * already loaded. A watcher reads the list again when the pull request, the linked IDs or the
 * access to tasks changes. The result takes its membership from that reading, but prefers the
 * loaded copy of each task.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { type ForgeFields, type ForgeRef, nonDefaultForgeFields } from '@shared/forge-refs.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { isSamePullRequest } from '@/model/pull-requests/references.ts'
import { canReadTasks } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useTasksForPullRequest(source: {
  repoFullName: () => string | null
  number: () => number | null
  origin: () => ForgeFields
}): ComputedRef<Task[]> {
  const { number, origin, repoFullName } = source
  const store = useVelmora()
  const { state } = store
  const found = shallowRef<Task[]>([])

  const loaded = computed(
    () => new Map(Object.values(state.tasks.byProject).flatMap(({ byId }) => Object.entries(byId))),
  )
  /** IDs of the loaded tasks that are linked to the pull request. When they change, the tasks are read again. */
  const linked = computed(() => {
    // Sorting and joining give a plain string, so the watcher does not fire when tasks change in
    // other ways or come in another order.
    const [repo, pull] = [repoFullName(), number()]
    if (!repo || pull === null) return ''
    return [...loaded.value.values()]
      .filter(task => task.pullRequests?.some(link => isSamePullRequest(link, repo, pull, origin())))
      .map(({ id }) => id)
      .toSorted()
      .join()
  })
  watch(
    [repoFullName, number, linked, () => canReadTasks(state.settings)] as const,
    async ([repo, pull, , canRead], _, onCleanup) => {
      // A newer change or disposal clears this flag, so a slow answer can't overwrite the list of
      // a later pull request.
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      let tasks: Task[] = []
      if (repo && pull !== null && canRead)
        try {
          const forge = nonDefaultForgeFields(origin()) as Partial<ForgeRef>
          tasks = await store.tasksForPullRequest({ ...forge, repoFullName: repo, number: pull })
        } catch {
          // Reading has failed, so no tasks are shown.
        }
      if (isCurrent) found.value = tasks
    },
    { immediate: true },
  )
  // Edits to a loaded task show up at once, without another reading.
  return computed(() => found.value.map(task => loaded.value.get(task.id) ?? task))
}
