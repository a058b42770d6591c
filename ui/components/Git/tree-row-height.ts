import { computed, type ComputedRef } from 'vue'
import { TREE_ROW_HEIGHT } from '@/model/git/changed-file-tree.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'

/** In pixels, of a row in a tree of changed files. The style rules know the same as `--git-row`. */
export function useTreeRowHeight(): ComputedRef<number> {
  const { isMobile } = useLayoutMode()
  return computed(() => (isMobile.value ? 44 : TREE_ROW_HEIGHT))
}
