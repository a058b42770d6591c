import { computed, type ComputedRef, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** Has the worktrees of a project read if nobody did yet: tasks name them and can be given one, and threads work there. */
export function useListedWorktrees(projectId: () => string | null): ComputedRef<boolean> {
  const store = useVelmora()
  const listed = computed(() => (projectId() ?? '') in store.state.git.linkedWorktrees)
  watch(
    projectId,
    id => {
      if (id && !listed.value) void store.refreshProjectEnvs(id)
    },
    { immediate: true },
  )
  return listed
}
