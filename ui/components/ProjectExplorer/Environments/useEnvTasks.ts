import type { Task } from '@shared/contract/task-records.ts'
import { onScopeDispose, watch } from 'vue'
import { registerTaskInterest } from '@/store/tasks/task-interest.ts'
import { getTaskLeaseRegistry } from '@/store/tasks/task-leases.ts'
import { useTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Finds the task for which a worktree was created. Loads tasks only for projects with worktrees made by the application. */
export function useEnvTasks(projectIds: () => readonly string[]): {
  taskOf: (projectId: string, envId: string) => Task | null
} {
  const store = useVelmora()
  const { state } = store
  const { canRead } = useTaskAccess(store)
  const leases = getTaskLeaseRegistry(state)
  let releases: (() => void)[] = []
  const releaseAll = () => releases.forEach(release => release())

  watch(
    () =>
      projectIds()
        .filter(id => canRead.value && store.getGitLinkedWorktrees(id).some(({ appManaged }) => appManaged))
        .join('\n'),
    text => {
      const ids = text.split('\n').filter(Boolean)
      const before = releases
      releases = ids.flatMap(id => [registerTaskInterest(id), leases.acquire('project', id, true)])
      before.forEach(release => release())
      // Worktrees are shown even if their tasks can't be loaded.
      for (const id of ids)
        store.ensureProjectTasks(id).catch((error: unknown) => console.warn('[tasks] not read', error))
    },
    { immediate: true },
  )
  onScopeDispose(releaseAll)

  return {
    taskOf: (projectId, envId) =>
      Object.values(state.tasks.byProject[projectId]?.byId ?? {}).find(task => task.envId === envId) ?? null,
  }
}
