import { computed, type ComputedRef, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** Loads the worktrees of a project unless they are loaded already. */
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
