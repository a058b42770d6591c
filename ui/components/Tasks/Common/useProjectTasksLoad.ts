import { computed, type ComputedRef, watch } from 'vue'
import { canReadTasks } from '@/store/tasks/task-access.ts'
import { registerTaskInterest } from '@/store/tasks/task-interest.ts'
import { getTaskLeaseRegistry } from '@/store/tasks/task-leases.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Loads a project's tasks and keeps them current, for components that mention tasks but also work without them. */
export function useProjectTasksLoad(projectId: () => string | null): ComputedRef<boolean> {
  const store = useVelmora()
  const { state } = store
  const leases = getTaskLeaseRegistry(state)
  const canRead = computed(() => canReadTasks(state.settings))
  watch(
    () => (canRead.value ? projectId() : null),
    (id, _, onCleanup) => {
      if (!id) return
      const held = [registerTaskInterest(id), leases.acquire('project', id, true)]
      onCleanup(() => held.forEach(release => release()))
    },
    { immediate: true },
  )
  watch(
    () => {
      const id = canRead.value && projectId()
      return id ? [id, !!state.tasks.byProject[id]?.loaded, state.backendHealth.generation].join(' ') : null
    },
    () => {
      const id = projectId()
      if (canRead.value && id) store.ensureProjectTasks(id).catch(() => {})
    },
    { immediate: true },
  )
  return canRead
}
