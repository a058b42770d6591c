import type { Task } from '@shared/contract/task-records.ts'
import { resolvePaneEnv } from '@shared/project-envs.ts'
import { computed } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'
import { useListedWorktrees } from './useListedWorktrees.ts'

/** Where a task is worked on, and where else it could be. */
export function useTaskEnvironment(task: () => Task) {
  const store = useVelmora()
  const projectId = computed(() => task().projectId)
  const listed = useListedWorktrees(() => projectId.value)
  const envs = computed(() => store.getProjectEnvs(projectId.value))
  const env = computed(() => resolvePaneEnv(task().envId, envs.value, listed.value))
  return {
    envs,
    env,
    worktree: computed(() => env.value?.env?.worktree),
    /** Shows what was changed there. */
    openWorktree(): void {
      const project = store.getProjectById(projectId.value)
      const { env: known, label } = env.value ?? {}
      if (project && known)
        void store.openGitWorktreePaneInDedicatedTab(
          project.id,
          project.path,
          known.rootPath,
          `Worktree · ${project.name} · ${label}`,
        )
    },
  }
}
