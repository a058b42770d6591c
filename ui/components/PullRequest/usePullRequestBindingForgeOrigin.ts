import { DEFAULT_FORGE_REF, type ForgeFields, resolveForgeRef } from '@shared/forge-refs.ts'
import { computed, type ComputedRef } from 'vue'
import { useProjectForgeOrigin } from '@/store/forges/forge-repos.ts'

/** The forge in the pane's binding, or else that of its project. */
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
