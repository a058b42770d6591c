import type { OnboardingCandidate } from '@shared/contract/workspace.ts'
import { nameFew } from '@shared/count-text.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'

/** Maximum number of details that are kept because they arrived before the result of their scan. */
const MAX_EARLY = 400

/** A running scan. If `folders` is null, it searches the usual places. */
interface Scan {
  folders: readonly string[] | null
}
export interface ProjectCandidateDiscovery {
  roots: Ref<string[]>
  walkingRoots: ComputedRef<string[]>
  searchingDefaults: ComputedRef<boolean>
  loading: ComputedRef<boolean>
  discover: (folders?: string[]) => Promise<void>
  removeRoot: (root: string) => void
}

/** Searches for repositories. Details that the backend finds later are added to `candidates`. */
export function useProjectCandidateDiscovery(
  candidates: Ref<OnboardingCandidate[]>,
  error: Ref<string>,
  onFound: (found: OnboardingCandidate[]) => void,
): ProjectCandidateDiscovery {
  const roots = ref<string[]>([])
  const scans = shallowRef<readonly Scan[]>([])
  /** The last scan that has found each repository, by path. Details from earlier scans are ignored. */
  const scanOf = new Map<string, string>()

  /** Details that arrived before the repositories to which they belong. */
  let early: Parameters<typeof change>[] = []
  function change(...detail: [scanId: string, path: string, values: Partial<OnboardingCandidate>]): void {
    const [scanId, path, values] = detail
    const candidate = candidates.value.find(known => known.path === path)
    if (candidate && scanOf.get(path) === scanId) Object.assign(candidate, values)
    else if (early.length < MAX_EARLY * scans.value.length) early.push(detail)
  }
  const subscriptions = Promise.all([
    subscribeBackendEvent('onboarding:candidate-tooling', ({ scanId, path, tooling }) =>
      change(scanId, path, { tooling }),
    ),
    subscribeBackendEvent('onboarding:candidate-logo', ({ scanId, path, logo }) =>
      change(scanId, path, { logo }),
    ),
  ])
  onScopeDispose(() => {
    scans.value = []
    void subscriptions.then(ends => ends.forEach(end => end()))
  })
  const join = (folders: readonly string[]) => (roots.value = [...new Set([...roots.value, ...folders])])

  async function discover(folders?: string[]): Promise<void> {
    const scan: Scan = { folders: folders ?? null }
    const isWanted = () => scans.value.includes(scan)
    scans.value = [...scans.value, scan]
    join(folders ?? [])
    error.value = ''
    try {
      await subscriptions
      if (!isWanted()) return
      const found = await invokeBackend('discover_project_candidates', { roots: folders })
      if (!isWanted()) return
      for (const { path } of found.candidates) scanOf.set(path, found.scanId)
      join(found.roots)
      onFound(found.candidates)
      if (found.refused.length)
        error.value = `Your system doesn’t let Orvo read ${nameFew(found.refused)}. Allow it in the system’s settings for privacy to find projects there.`
      const waiting = early
      early = []
      for (const detail of waiting) change(...detail)
    } catch (failure) {
      if (isWanted()) error.value = toErrorMessage(failure)
    } finally {
      scans.value = scans.value.filter(other => other !== scan)
      if (!scans.value.length) early = []
    }
  }

  return {
    roots,
    walkingRoots: computed(() => [...new Set(scans.value.flatMap(({ folders }) => folders ?? []))]),
    searchingDefaults: computed(() => scans.value.some(({ folders }) => !folders)),
    loading: computed(() => scans.value.length > 0),
    discover,
    removeRoot(root) {
      roots.value = roots.value.filter(other => other !== root)
      scans.value = scans.value.filter(({ folders }) => !folders?.includes(root))
    },
  }
}
