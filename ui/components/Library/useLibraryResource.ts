/*
 * Binds a component to an entry of library data that is identified by scope and family. One
 * watcher follows both the entry's id and the component's visibility: a new id releases the old
 * entry and holds another, and visibility is counted in the entry's `active`. The returned values
 * read through `held`, so they switch along with the entry.
 */
import type { ArtifactScope } from '@shared/library/artifact-records.ts'
import { computed, type ComputedRef, onScopeDispose, shallowRef, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { useLibrary } from '@/store/library/library-area.ts'
import {
  holdLibraryResource,
  libraryResourceId,
  type LibraryResourceEntry,
  type LibraryResourcePolicy,
  refreshLibraryResource,
  releaseLibraryResource,
} from '@/store/library/library-resources.ts'

export interface LibraryResource<T> {
  value: ComputedRef<T>
  loaded: ComputedRef<boolean>
  error: ComputedRef<string | null>
  /** Loads the data now, even if the component isn't visible. */
  refresh: () => Promise<void>
}

/** Data of the library that is kept up to date while the component is visible. `family` names the kind of data. */
export function useLibraryResource<T>({
  scope,
  family,
  read,
  initial,
  isActive = () => true,
  policy = {},
}: {
  scope: () => ArtifactScope
  family: () => string
  read: (scope: ArtifactScope, family: string) => Promise<T>
  initial: () => T
  isActive?: () => boolean
  policy?: LibraryResourcePolicy<T>
}): LibraryResource<T> {
  useLibrary()
  const isVisible = usePaneDataVisibility(isActive)
  const held = shallowRef<LibraryResourceEntry<T>>()
  // Whether this component is currently included in the entry's `active`. Calls of `show` with
  // true, true and false change the count by 1, 0 and -1.
  let counted = false

  function show(now: boolean): void {
    const entry = held.value
    if (!entry) return
    if (now !== counted) entry.active += now ? 1 : -1
    counted = now
    if (now && entry.dirty) void refreshLibraryResource(entry as LibraryResourceEntry<unknown>)
  }
  function release(): void {
    const entry = held.value
    // Has to come before `held` is emptied, because `show` works on the held entry. Otherwise its
    // count would stay one too high.
    show(false)
    held.value = undefined
    if (entry) releaseLibraryResource(entry as LibraryResourceEntry<unknown>)
  }
  watch(
    () => [libraryResourceId(scope(), family()), isVisible.value] as const,
    ([id, visible]) => {
      if (held.value?.id !== id) {
        release()
        // Both are fixed here, so that a later read of this entry still asks for its own data
        // after the getters have moved on.
        const [place, name] = [scope(), family()]
        held.value = holdLibraryResource(place, name, { initial, policy, read: () => read(place, name) })
      }
      show(visible)
    },
    { immediate: true },
  )
  onScopeDispose(release)

  // Stands in for the value once the entry is released.
  const empty = initial()
  return {
    value: computed(() => (held.value ? held.value.value.value : empty)),
    loaded: computed(() => held.value?.loaded.value ?? false),
    error: computed(() => held.value?.error.value ?? null),
    refresh: async () => {
      if (held.value) await refreshLibraryResource(held.value as LibraryResourceEntry<unknown>, true)
    },
  }
}
