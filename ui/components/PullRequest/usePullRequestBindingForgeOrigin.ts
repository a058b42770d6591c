import { DEFAULT_FORGE_REF, type ForgeFields, resolveForgeRef } from '@shared/forge-refs.ts'
import { computed, type ComputedRef } from 'vue'
import { useProjectForgeOrigin } from '@/store/forges/forge-repos.ts'

/** The forge of a pane's pull request. If the pane doesn't name one, this is the forge of the project. */
export function usePullRequestBindingForgeOrigin(
  binding: () => (ForgeFields & { projectId: string }) | null | undefined,
): ComputedRef<ForgeFields> {
  const projectOrigin = useProjectForgeOrigin(() => binding()?.projectId)
  return computed(() => {
    const bound = binding()
    if (bound?.forge || bound?.instance) return resolveForgeRef(bound)
    return projectOrigin.value ?? DEFAULT_FORGE_REF
  })
}
