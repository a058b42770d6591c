import { computed, type ComputedRef, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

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
