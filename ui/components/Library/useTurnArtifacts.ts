/*
 * Follows the summary of one artifact and remembers the last one found. The data comes from
 * `useLibraryResource`, under a family that contains the id. `summary` takes over only values that
 * aren't null, while `status` goes by the current value, so a deleted artifact is "missing"
 * although its summary is still there. Changes of its files are counted separately, from the
 * library's event.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { LibraryArtifactSummary } from '@shared/library/artifact-records.ts'
import { computed, type ComputedRef, onScopeDispose, readonly, type Ref, ref, shallowRef, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { onAppStateReset } from '@/store/app/state-reset.ts'
import { state } from '@/store/app/state.ts'
import { useLibrary } from '@/store/library/library-area.ts'
import { useLibraryResource } from './useLibraryResource.ts'

const RETRY_MS = 2000

export interface ArtifactSummaryLookup {
  /** Last loaded summary, which is kept after the artifact is deleted. */
  summary: Readonly<Ref<LibraryArtifactSummary | null>>
  status: ComputedRef<'ready' | 'missing' | 'loading'>
  /** Increases when the artifact's files were changed, except by its own page. */
  contentVersion: Readonly<Ref<number>>
}

/** Summary of an artifact, shared by all components that show it. */
export function useTurnArtifacts(id: () => string, isWanted = () => true): ArtifactSummaryLookup {
  const summary = shallowRef<LibraryArtifactSummary | null>(null)
  const contentVersion = ref(0)
  const { error, loaded, refresh, value } = useLibraryResource<LibraryArtifactSummary | null>({
    scope: () => ({ kind: 'all' }),
    family: () => `summary:${id()}`,
    // The id is taken from the family, not from `id()`, which may have changed since: "summary:a1"
    // gives "a1".
    async read(_, family) {
      try {
        return await invokeBackend('get_library_artifact', { id: family.slice('summary:'.length) })
      } catch (failure) {
        // Null is a valid answer and leads to "missing". Any other failure is thrown on, so
        // without a value the status stays "loading". The distinction depends on the wording of
        // the message.
        if (/not found/i.test(toErrorMessage(failure))) return null
        throw failure
      }
    },
    initial: () => null,
    isActive: isWanted,
    policy: {
      matchesChange: change => change.id === id(),
      // A deletion empties the value directly, and the refresh is skipped because there is nothing
      // left to read.
      applyChange: (change, known) => (change.kind === 'deleted' ? null : known),
      skipRefresh: ({ kind }) => kind === 'deleted',
      debounceMs: 0,
    },
  })

  function forget(): void {
    summary.value = null
    contentVersion.value = 0
  }
  // Runs at the moment the id changes. Later, it could wipe a summary that the resource already
  // has for the new id.
  watch(id, forget, { flush: 'sync' })
  onAppStateReset(state, forget)
  watch(value, now => now && (summary.value = now), { immediate: true, flush: 'sync' })
  useLibrary().onLibraryArtifactsChanged(({ contentChanged, id: changed, kind, viaDataApi }) => {
    if (changed === id() && kind !== 'deleted' && contentChanged && !viaDataApi) contentVersion.value++
  })

  const isVisible = usePaneDataVisibility(isWanted)
  let retry: ReturnType<typeof setTimeout> | undefined
  watch([error, isVisible], ([failure, visible]) => {
    clearTimeout(retry)
    // Only the first summary is fetched again after a failure. Once there is one, it simply stays.
    // The timer is cleared first, so at most one retry is waiting.
    if (failure !== null && visible && !summary.value) retry = setTimeout(() => void refresh(), RETRY_MS)
  })
  onScopeDispose(() => clearTimeout(retry))

  return {
    summary: readonly(summary) as Readonly<Ref<LibraryArtifactSummary | null>>,
    contentVersion: readonly(contentVersion),
    status: computed(() =>
      value.value ? 'ready' : loaded.value && error.value === null ? 'missing' : 'loading',
    ),
  }
}
