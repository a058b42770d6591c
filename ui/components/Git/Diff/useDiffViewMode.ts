import { computed, type WritableComputedRef } from 'vue'
import type { DiffViewMode } from '@/model/git/diff-types.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useDiffViewMode(): WritableComputedRef<DiffViewMode> {
  const { state } = useVelmora()
  return computed({
    get: () => (state.settingsDraft.gitDiffViewMode === 'split' ? 'split' : 'unified'),
    set: mode => (state.settingsDraft.gitDiffViewMode = mode),
  })
}
