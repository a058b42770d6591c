import type { BindingOf } from '@shared/workspace/pane-binding-types.ts'
import { reasonOf, toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, shallowRef } from 'vue'
import { type GitHistoryPaneHandle, useGitHistoryPaneHandles } from '@/commands/shortcuts/git-handles.ts'
import { recordError } from '@/store/app/app-log.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useGitPaneAutoRefresh } from '../useGitPaneAutoRefresh.ts'

type GitKind = 'gitCommitGraph' | 'gitCommitDiff' | 'gitFileHistory' | 'gitBlame' | 'gitRefDiff'

export interface GitReadPane<K extends GitKind, T> {
  binding: ComputedRef<BindingOf<K> | null>
  /** The data that was read last; null before the first time. */
  data: ComputedRef<T | null>
  isReading: ComputedRef<boolean>
  failure: ComputedRef<string | null>
  /** Reads the data again. Returns false if this is already happening. */
  refresh: () => boolean
  offer: (more: Omit<GitHistoryPaneHandle, 'refresh'>) => void
}

/** Reads the data for a pane about a repository. Reads it again when the repository changes or the person refreshes. */
export function useGitReadPane<K extends GitKind, T>(options: {
  paneId: string
  kind: K
  read: (binding: BindingOf<K>) => Promise<unknown>
  find: (binding: BindingOf<K>) => T | null
  isReading: (binding: BindingOf<K>) => boolean
  /** Called instead of `read` when the person refreshes. Needed if `read` may answer from a cache. */
  refreshAgain?: (binding: BindingOf<K>) => Promise<unknown>
  /** Further options that change what is read, in addition to the pane's binding. */
  variant?: () => unknown
  /** Whether the data depends only on commits and branches. Edited files then cause no new reading. */
  refsOnly?: (binding: BindingOf<K>) => boolean
}): GitReadPane<K, T> {
  const { paneId, kind, read, find, refreshAgain = read, variant, refsOnly = () => true } = options
  const store = useVelmora()
  const binding = computed(() => {
    const shown = store.getPaneBinding(paneId)
    return shown?.kind === kind ? (shown as BindingOf<K>) : null
  })
  const isReading = computed(() => binding.value !== null && options.isReading(binding.value))
  const data = computed(() => binding.value && find(binding.value))
  const identity = () => binding.value && JSON.stringify([binding.value, variant?.()])
  const failed = shallowRef<{ at: string | null; reason: string } | null>(null)
  /** Reads the data. If the pane is empty or git isn't trusted, it tells of a failure itself: toasts would appear with each change of the repository. */
  async function attempt(ask: typeof read): Promise<void> {
    const at = identity()
    if (!binding.value) return
    try {
      await ask(binding.value)
      if (failed.value?.at === at) failed.value = null
    } catch (error) {
      const isShown = identity() === at
      const isToldHere = !data.value || reasonOf(error) === 'untrusted'
      recordError(store.state, 'git', error, { silent: !isShown || isToldHere })
      if (isShown) failed.value = { at, reason: toErrorMessage(error) }
    }
  }
  useGitPaneAutoRefresh({
    identity,
    cwd: () => binding.value?.cwd ?? null,
    refsOnly: () => binding.value !== null && refsOnly(binding.value),
    refresh: () => attempt(read),
  })
  function refresh(): boolean {
    if (!binding.value || isReading.value) return false
    void attempt(refreshAgain)
    return true
  }
  const handle: GitHistoryPaneHandle = { refresh }
  useGitHistoryPaneHandles().register(paneId, handle)
  return {
    binding,
    data,
    isReading,
    failure: computed(() =>
      !data.value && !isReading.value && failed.value?.at === identity() ? failed.value!.reason : null,
    ),
    refresh,
    offer: more => void Object.assign(handle, more),
  }
}
