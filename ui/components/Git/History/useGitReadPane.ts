import type { BindingOf } from '@shared/workspace/pane-binding-types.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, shallowRef } from 'vue'
import { type GitHistoryPaneHandle, useGitHistoryPaneHandles } from '@/commands/shortcuts/git-handles.ts'
import { recordError } from '@/store/app/app-log.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useGitPaneAutoRefresh } from '../useGitPaneAutoRefresh.ts'

type GitKind = 'gitCommitGraph' | 'gitCommitDiff' | 'gitFileHistory' | 'gitBlame' | 'gitRefDiff'

export interface GitReadPane<K extends GitKind, T> {
  binding: ComputedRef<BindingOf<K> | null>
  /** What was read; null while there is nothing. */
  data: ComputedRef<T | null>
  isReading: ComputedRef<boolean>
  /** Why there is nothing to show. */
  failure: ComputedRef<string | null>
  /** False while it is being read already. */
  refresh: () => boolean
  /** What keys can do in the pane beside that. */
  offer: (more: Omit<GitHistoryPaneHandle, 'refresh'>) => void
}

/** A pane that shows something read from a repository: follows its changes, and reads again when a key asks for it. */
export function useGitReadPane<K extends GitKind, T>(options: {
  paneId: string
  kind: K
  read: (binding: BindingOf<K>) => Promise<unknown>
  find: (binding: BindingOf<K>) => T | null
  isReading: (binding: BindingOf<K>) => boolean
  /** In place of `read` when the person asks for it, where that takes what is known already. */
  refreshAgain?: (binding: BindingOf<K>) => Promise<unknown>
  /** Choices of the pane beside its binding that change what is read. */
  variant?: () => unknown
  /** Only other commits and branches matter, not what is edited. */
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
  /** A pane without anything tells the reason itself, or it would be told anew with every change of the repository. */
  async function attempt(ask: typeof read): Promise<void> {
    const at = identity()
    if (!binding.value) return
    try {
      await ask(binding.value)
      if (failed.value?.at === at) failed.value = null
    } catch (error) {
      const isShown = identity() === at
      recordError(store.state, 'git', error, { silent: !isShown || !data.value })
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
