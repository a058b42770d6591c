import type { OnboardingCandidate } from '@shared/contract/workspace.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watch } from 'vue'
import { candidateOf, isFreshCandidate, isPathInFolder } from '@/model/onboarding/project-candidates.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { pickFolder } from '@/store/workspace/projects/project-folders.ts'
import {
  type ProjectCandidateDiscovery,
  useProjectCandidateDiscovery,
} from './useProjectCandidateDiscovery.ts'

export interface ProjectCandidates extends Omit<ProjectCandidateDiscovery, 'discover'> {
  query: Ref<string>
  rows: ComputedRef<OnboardingCandidate[]>
  selectable: ComputedRef<OnboardingCandidate[]>
  selected: Ref<string[]>
  /** The reason why a folder couldn't be added, by path. */
  errors: Ref<Record<string, string>>
  error: Ref<string>
  picking: Ref<boolean>
  adding: Ref<boolean>
  toggle: (path: string) => void
  toggleAll: () => void
  scanFolder: () => Promise<void>
  /** Adds folders as projects. Returns whether all were added. Those that failed stay selected. */
  addPaths: (paths: string[]) => Promise<boolean>
  addSelected: () => Promise<boolean>
}

export function useProjectCandidates(): ProjectCandidates {
  const { addProjectPaths, state } = useVelmora()
  const candidates = ref<OnboardingCandidate[]>([])
  const selected = ref<string[]>([])
  const errors = ref<Record<string, string>>({})
  const error = ref('')
  const query = ref('')
  const picking = ref(false)
  const adding = ref(false)
  let isGone = false
  onScopeDispose(() => (isGone = true))

  const isAdded = (path: string) =>
    !(path in errors.value) && state.data.projects.some(project => project.path === path)
  const isListed = (path: string) => candidates.value.some(candidate => candidate.path === path)

  const discovery = useProjectCandidateDiscovery(candidates, error, found => {
    const fresh = found.filter(({ path }) => !isListed(path))
    candidates.value = [
      ...candidates.value.map(old => found.find(({ path }) => path === old.path) ?? old),
      ...fresh,
    ]
    const now = Date.now()
    const wanted = fresh.filter(candidate => isFreshCandidate(candidate, now)).map(({ path }) => path)
    selected.value = [...new Set([...selected.value, ...wanted])]
  })
  const { roots } = discovery
  const { remoteControlBaseDirectory: opened } = state.settings
  // A paired device may only search the folder that the person has opened to it.
  void discovery.discover(isRemoteControlClient() && opened ? [opened] : undefined)

  /** IDs of the projects that existed at the beginning. Projects that are added elsewhere meanwhile appear in the list, too. */
  const former = new Set(state.data.projects.map(({ id }) => id))
  function followProjects(): void {
    if (adding.value || isGone) return
    const added = state.data.projects.filter(({ id, path }) => !former.has(id) && !isListed(path))
    if (added.length)
      candidates.value = [...candidates.value, ...added.map(({ path, name }) => candidateOf(path, name))]
    selected.value = selected.value.filter(path => !isAdded(path))
  }
  watch(() => state.data.projects, followProjects)

  const rows = computed(() => {
    const text = query.value.trim().toLowerCase()
    return candidates.value
      .map(candidate => ({ ...candidate, alreadyAdded: isAdded(candidate.path) }))
      .filter(({ name, path }) => `${name} ${path}`.toLowerCase().includes(text))
  })
  const selectable = computed(() => rows.value.filter(({ alreadyAdded }) => !alreadyAdded))

  return {
    ...discovery,
    query,
    rows,
    selectable,
    selected,
    errors,
    error,
    picking,
    adding,
    toggle(path) {
      if (adding.value || isAdded(path)) return
      selected.value = selected.value.includes(path)
        ? selected.value.filter(other => other !== path)
        : [...selected.value, path]
    },
    toggleAll() {
      if (adding.value) return
      const paths = selectable.value.map(({ path }) => path)
      const others = selected.value.filter(path => !paths.includes(path))
      selected.value = selected.value.length - others.length === paths.length ? others : [...others, ...paths]
    },
    async scanFolder() {
      if (picking.value || adding.value) return
      picking.value = true
      try {
        const folder = await pickFolder()
        if (folder) void discovery.discover([folder])
      } catch (failure) {
        error.value = toErrorMessage(failure)
      } finally {
        picking.value = false
      }
    },
    removeRoot(root) {
      if (adding.value) return
      discovery.removeRoot(root)
      candidates.value = candidates.value.filter(
        ({ path }) => !isPathInFolder(path, root) || roots.value.some(other => isPathInFolder(path, other)),
      )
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
      // A dropped folder may not be in the list. It gets a row that shows why adding it failed.
      const unlisted = failed.filter(({ path }) => !isListed(path))
      if (unlisted.length)
        candidates.value = [...candidates.value, ...unlisted.map(({ path }) => candidateOf(path))]
      // Dropping a folder leaves the selection of others as it was.
      const others = selected.value.filter(path => !paths.includes(path))
      selected.value = [...others, ...failed.map(({ path }) => path)]
      return !failed.length
    } catch (failure) {
      error.value = toErrorMessage(failure)
      return false
    } finally {
      adding.value = false
      followProjects()
    }
  }
}
