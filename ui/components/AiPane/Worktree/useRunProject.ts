import type { Project } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef, watch } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** The project in whose thread the agent was called. Its worktrees are loaded as long as the agent's worktree exists. */
export function useRunProject(
  caller: () => PageAiSession,
  isWorktreeActive: () => boolean,
): ComputedRef<Project | null> {
  const store = useVelmora()
  const project = computed(() => {
    const { cwd, projectRootPath } = caller()
    return store.state.data.projects.find(({ path }) => path === (projectRootPath ?? cwd)) ?? null
  })
  watch(
    [() => project.value?.id, isWorktreeActive],
    ([projectId, isActive]) => projectId && isActive && void store.refreshGitLinkedWorktrees(projectId),
    { immediate: true },
  )
  return project
}
