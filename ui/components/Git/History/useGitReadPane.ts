import type { BindingOf } from '@shared/workspace/pane-binding-types.ts'
import { computed, type ComputedRef } from 'vue'
import { type GitHistoryPaneHandle, useGitHistoryPaneHandles } from '@/commands/shortcuts/git-handles.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useGitPaneAutoRefresh } from '../useGitPaneAutoRefresh.ts'

type GitKind = 'gitCommitGraph' | 'gitCommitDiff' | 'gitFileHistory' | 'gitBlame' | 'gitRefDiff'

export interface GitReadPane<K extends GitKind> {
  binding: ComputedRef<BindingOf<K> | null>
  isReading: ComputedRef<boolean>
  /** False while it is being read already. */
  refresh: () => boolean
  /** What keys can do in the pane beside that. */
  offer: (more: Omit<GitHistoryPaneHandle, 'refresh'>) => void
}

/** A pane that shows something read from a repository: follows its changes, and reads again when a key asks for it. */
export function useGitReadPane<K extends GitKind>(options: {
  paneId: string
  kind: K
  read: (binding: BindingOf<K>) => Promise<unknown>
  isReading: (binding: BindingOf<K>) => boolean
  /** In place of `read` when the person asks for it, where that takes what is known already. */
  refreshAgain?: (binding: BindingOf<K>) => Promise<unknown>
  /** Choices of the pane beside its binding that change what is read. */
  variant?: () => unknown
  /** Only other commits and branches matter, not what is edited. */
  refsOnly?: (binding: BindingOf<K>) => boolean
}): GitReadPane<K> {
  const { paneId, kind, read, refreshAgain = read, variant, refsOnly = () => true } = options
  const store = useVelmora()
  const binding = computed(() => {
    const shown = store.getPaneBinding(paneId)
    return shown?.kind === kind ? (shown as BindingOf<K>) : null
  })
  const isReading = computed(() => binding.value !== null && options.isReading(binding.value))
  const readShown = async () => binding.value && (await read(binding.value))
  useGitPaneAutoRefresh({
    identity: () => binding.value && JSON.stringify([binding.value, variant?.()]),
    cwd: () => binding.value?.cwd ?? null,
    refsOnly: () => binding.value !== null && refsOnly(binding.value),
    refresh: readShown,
  })
  function refresh(): boolean {
    if (!binding.value || isReading.value) return false
    void refreshAgain(binding.value)
    return true
  }
  const handle: GitHistoryPaneHandle = { refresh }
  useGitHistoryPaneHandles().register(paneId, handle)
  return { binding, isReading, refresh, offer: more => void Object.assign(handle, more) }
}
