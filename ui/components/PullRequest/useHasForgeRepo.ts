/*
 * Turns the project's forge origin into a reactive flag, which is false while the origin is null.
 */
import { computed, type ComputedRef } from 'vue'
import { useProjectForgeOrigin } from '@/store/forges/forge-repos.ts'

export function useHasForgeRepo(projectId: () => string | null | undefined): ComputedRef<boolean> {
  const origin = useProjectForgeOrigin(projectId)
  return computed(() => origin.value !== null)
}
