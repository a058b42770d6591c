import { toErrorMessage } from '@shared/errors.ts'
import type { LibraryChange } from '@shared/contract/library.ts'
import type { ArtifactScope } from '@shared/library/artifact-records.ts'
import { type Ref, ref, shallowRef } from 'vue'
import { createStaleResultGuard, getBackendGenerationKey } from '../app/stale-results.ts'
import { state } from '../app/state.ts'
import { createSupersedingReader } from '../app/superseding-reader.ts'

const DEBOUNCE_MS = 150

/** Rules for loaded data when something changes in the library. */
export interface LibraryResourcePolicy<T> {
  /**
   * Whether a change affects this resource. Without this function, the resource is affected if it belongs to the same project.
   */
  matchesChange?: (change: LibraryChange) => boolean
  /** Returns the data as it is after the change. It is shown immediately, before the data is loaded again. */
  applyChange?: (change: LibraryChange, value: T) => T
  /** Whether `applyChange` has updated the value completely, so that no reload is needed. */
  skipRefresh?: (change: LibraryChange) => boolean
  debounceMs?: number
}
export interface LibraryResourceEntry<T> {
  readonly id: string
  readonly scope: ArtifactScope
  readonly value: Ref<T>
  readonly loaded: Ref<boolean>
  readonly error: Ref<string | null>
  readonly initial: () => T
  readonly read: () => Promise<T>
  readonly policy: LibraryResourcePolicy<T>
  /** How many components use the data, and how many of them are visible. */
  users: number
  active: number
  dirty: boolean
  version: number
  timer?: ReturnType<typeof setTimeout>
}
type AnyEntry = LibraryResourceEntry<unknown>

/**
 * Lists and other data loaded from the library. Components that need the same data share an entry, which is only reloaded while
 * it is visible.
 */
const entries = new Map<string, AnyEntry>()
const reader = createSupersedingReader()
const keyOf = ({ id }: AnyEntry) => [getBackendGenerationKey(state), 'library', id]

export function libraryResourceId(scope: ArtifactScope, family: string): string {
  return JSON.stringify([family, scope.kind, scope.kind === 'project' ? scope.projectId : null])
}
function matchesLibraryScope(scope: ArtifactScope, projectId: string | null): boolean {
  if (scope.kind === 'project') return projectId === scope.projectId
  return scope.kind === 'all' || projectId === null || !state.data.projects.some(({ id }) => id === projectId)
}

export function holdLibraryResource<T>(
  scope: ArtifactScope,
  family: string,
  { initial, policy, read }: Pick<LibraryResourceEntry<T>, 'initial' | 'policy' | 'read'>,
): LibraryResourceEntry<T> {
  const id = libraryResourceId(scope, family)
  let entry = entries.get(id) as LibraryResourceEntry<T> | undefined
  if (!entry) {
    const made: LibraryResourceEntry<T> = {
      id,
      scope: { ...scope },
      value: shallowRef(initial()) as Ref<T>,
      loaded: ref(false),
      error: ref(null),
      initial,
      read,
      policy,
      users: 0,
      active: 0,
      dirty: true,
      version: 0,
    }
    entry = made
    entries.set(id, made as AnyEntry)
  }
  entry.users++
  return entry
}
export function releaseLibraryResource(entry: AnyEntry): void {
  if (--entry.users > 0) return
  clearTimeout(entry.timer)
  reader.forget(keyOf(entry))
  if (entries.get(entry.id) === entry) entries.delete(entry.id)
}

export async function refreshLibraryResource(entry: AnyEntry, force = false): Promise<void> {
  clearTimeout(entry.timer)
  const isCurrent = createStaleResultGuard(state)
  const { version } = entry
  const isWanted = () => entry.users > 0 && isCurrent()
  try {
    await reader.run(keyOf(entry), {
      read: entry.read,
      isActive: () => force || entry.active > 0,
      publish(value) {
        if (!isWanted()) return
        entry.value.value = value
        entry.loaded.value = true
        entry.error.value = null
        entry.dirty = false
      },
    })
  } catch (error) {
    if (!isWanted() || entry.version !== version) return
    entry.loaded.value = true
    entry.error.value = toErrorMessage(error)
  }
}

/** Marks the loaded data that a change affects as outdated. Without a change, marks everything. */
export function invalidateLibraryResources(change?: LibraryChange, refresh = true): void {
  for (const entry of entries.values()) {
    const { policy, scope } = entry
    if (change) {
      const places = [change.scope.projectId, change.scope.previousProjectId]
      const isConcerned = policy.matchesChange
        ? policy.matchesChange(change)
        : places.some(projectId => matchesLibraryScope(scope, projectId))
      if (!isConcerned) continue
    }
    entry.dirty = true
    entry.version++
    reader.invalidate(keyOf(entry))
    clearTimeout(entry.timer)
    if (change && policy.applyChange) entry.value.value = policy.applyChange(change, entry.value.value)
    if (change && policy.skipRefresh?.(change)) {
      entry.dirty = false
      entry.loaded.value = true
    } else if (entry.active > 0 && refresh) {
      const { debounceMs = DEBOUNCE_MS } = policy
      if (debounceMs === 0) void refreshLibraryResource(entry)
      else entry.timer = setTimeout(() => void refreshLibraryResource(entry), debounceMs)
    }
  }
}

/** Call after a restart of the backend. Everything is loaded again, and pending replies of the old backend are ignored. */
export function resetLibraryResources(): void {
  reader.clear()
  invalidateLibraryResources()
}
export function emptyLibraryResources(): void {
  reader.clear()
  for (const entry of entries.values()) {
    clearTimeout(entry.timer)
    entry.value.value = entry.initial()
    entry.loaded.value = false
    entry.error.value = null
    entry.dirty = true
    entry.version++
  }
}
