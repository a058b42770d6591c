import type { Task } from '@shared/contract/task-records.ts'
import { resolvePaneEnv } from '@shared/project-envs.ts'
import { computed } from 'vue'
import { placedTaskOf } from '@/model/tasks/task-relations.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useListedWorktrees } from './useListedWorktrees.ts'

export function useTaskEnvironment(task: () => Task) {
  const store = useVelmora()
  const projectId = computed(() => task().projectId)
  const listed = useListedWorktrees(() => projectId.value)
  const envs = computed(() => store.getProjectEnvs(projectId.value))
  const placed = computed(
    () => placedTaskOf(task(), store.state.tasks.byProject[projectId.value]?.byId ?? {}) ?? task(),
  )
  const env = computed(() => resolvePaneEnv(placed.value.envId, envs.value, listed.value))
  return {
    /** The task to which the environment belongs. A sub-task without its own uses that of its parent. */
    placed,
    envs,
    env,
    worktree: computed(() => env.value?.env?.worktree),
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
