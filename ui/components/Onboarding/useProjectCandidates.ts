import type { OnboardingCandidate } from '@shared/contract/workspace.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref } from 'vue'
import { isFreshCandidate, isPathInFolder } from '@/model/onboarding/project-candidates.ts'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { pickFolder } from '@/store/workspace/projects/project-folders.ts'

export interface ProjectCandidates {
  query: Ref<string>
  /** The folders that were searched. */
  roots: Ref<string[]>
  rows: ComputedRef<OnboardingCandidate[]>
  selectable: ComputedRef<OnboardingCandidate[]>
  selected: Ref<string[]>
  /** Why a folder couldn't be added. */
  errors: Ref<Record<string, string>>
  error: Ref<string>
  loading: ComputedRef<boolean>
  picking: Ref<boolean>
  adding: Ref<boolean>
  toggle: (path: string) => void
  toggleAll: () => void
  scanFolder: () => Promise<void>
  removeRoot: (root: string) => void
  /** True when all of them are projects now. What failed stays ticked. */
  addPaths: (paths: string[]) => Promise<boolean>
  addSelected: () => Promise<boolean>
}

/** The repositories found on this machine, and which of them shall become projects. */
export function useProjectCandidates(): ProjectCandidates {
  const { addProjectPaths, state } = useVelmora()
  const candidates = ref<OnboardingCandidate[]>([])
  const roots = ref<string[]>([])
  const selected = ref<string[]>([])
  const errors = ref<Record<string, string>>({})
  const error = ref('')
  const query = ref('')
  const running = ref(0)
  const picking = ref(false)
  const adding = ref(false)
  let isGone = false
  /** The scan that reported a folder last; what an older one still tells no longer counts. */
  const scanOf = new Map<string, string>()

  const isAdded = (path: string) => state.data.projects.some(project => project.path === path)
  /** Details that came before the answer with the folders themselves. */
  let early: Parameters<typeof change>[] = []
  function change(...detail: [scanId: string, path: string, values: Partial<OnboardingCandidate>]): void {
    const [scanId, path, values] = detail
    const candidate = candidates.value.find(known => known.path === path)
    if (candidate && scanOf.get(path) === scanId) Object.assign(candidate, values)
    else if (running.value) early.push(detail)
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
    isGone = true
    void subscriptions.then(ends => ends.forEach(end => end()))
  })

  async function discover(folders?: string[]): Promise<void> {
    running.value++
    error.value = ''
    try {
      await subscriptions
      const {
        candidates: found,
        roots: searched,
        scanId,
      } = await invokeBackend('discover_project_candidates', { roots: folders })
      if (isGone) return
      for (const { path } of found) scanOf.set(path, scanId)
      const known = new Set(candidates.value.map(({ path }) => path))
      const fresh = found.filter(({ path }) => !known.has(path))
      candidates.value = [
        ...candidates.value.map(old => found.find(({ path }) => path === old.path) ?? old),
        ...fresh,
      ]
      const waiting = early
      early = []
      for (const detail of waiting) change(...detail)
      roots.value = [...new Set([...roots.value, ...searched])]
      const now = Date.now()
      const wanted = fresh.filter(candidate => isFreshCandidate(candidate, now)).map(({ path }) => path)
      selected.value = [...new Set([...selected.value, ...wanted])]
    } catch (failure) {
      if (!isGone) error.value = toErrorMessage(failure)
    } finally {
      running.value--
    }
  }
  void discover()

  const rows = computed(() => {
    const text = query.value.trim().toLowerCase()
    return candidates.value
      .map(candidate => ({ ...candidate, alreadyAdded: isAdded(candidate.path) }))
      .filter(({ name, path }) => `${name} ${path}`.toLowerCase().includes(text))
  })
  const selectable = computed(() => rows.value.filter(({ alreadyAdded }) => !alreadyAdded))

  return {
    query,
    roots,
    rows,
    selectable,
    selected,
    errors,
    error,
    loading: computed(() => running.value > 0),
    picking,
    adding,
    toggle(path) {
      if (adding.value || isAdded(path)) return
      selected.value = selected.value.includes(path)
        ? selected.value.filter(other => other !== path)
        : [...selected.value, path]
    },
    toggleAll() {
      const paths = selectable.value.map(({ path }) => path)
      const others = selected.value.filter(path => !paths.includes(path))
      selected.value = selected.value.length - others.length === paths.length ? others : [...others, ...paths]
    },
    async scanFolder() {
      picking.value = true
      try {
        const folder = await pickFolder()
        if (folder) void discover([folder])
      } catch (failure) {
        error.value = toErrorMessage(failure)
      } finally {
        picking.value = false
      }
    },
    removeRoot(root) {
      roots.value = roots.value.filter(other => other !== root)
      const isListed = (path: string) =>
        !isPathInFolder(path, root) || roots.value.some(other => isPathInFolder(path, other))
      candidates.value = candidates.value.filter(({ path }) => isListed(path))
      selected.value = selected.value.filter(isListed)
    },
    addPaths,
    addSelected: () => addPaths(selected.value),
  }

  async function addPaths(paths: string[]): Promise<boolean> {
    if (adding.value) return false
    adding.value = true
    errors.value = {}
    try {
      const { failed } = await addProjectPaths(paths)
      errors.value = Object.fromEntries(failed.map(({ path, message }) => [path, message]))
      const others = selected.value.filter(path => !paths.includes(path))
      selected.value = [...others, ...failed.map(({ path }) => path)]
      return !failed.length
    } catch (failure) {
      error.value = toErrorMessage(failure)
      return false
    } finally {
      adding.value = false
    }
  }
}
