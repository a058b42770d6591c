import { computed, type ComputedRef, watch } from 'vue'
import { state } from '@/store/app/state.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'

export function useHasForgeRepo(projectId: () => string | null | undefined): ComputedRef<boolean> {
  const { getForgeRepo, resolveForgeRepo } = usePullRequests()
  watch(
    () => [projectId(), state.ready] as const,
    ([id, isReady]) => isReady && id && getForgeRepo(id) === undefined && void resolveForgeRepo(id),
    { immediate: true },
  )
  return computed(() => !!getForgeRepo(projectId() ?? ''))
}
