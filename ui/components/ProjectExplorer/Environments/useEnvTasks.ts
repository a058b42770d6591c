import type { Task } from '@shared/contract/task-records.ts'
import { onScopeDispose, watch } from 'vue'
import { registerTaskInterest } from '@/store/tasks/task-interest.ts'
import { getTaskLeaseRegistry } from '@/store/tasks/task-leases.ts'
import { useTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Knows the task for which a worktree was made, in projects that have worktrees of ours. */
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
      // Without its task a worktree is shown all the same.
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
