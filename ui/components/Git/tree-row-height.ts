import { computed, type ComputedRef } from 'vue'
import { TREE_ROW_HEIGHT } from '@/model/git/changed-file-tree.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'

/** Height of a row in a tree of changed files, in pixels. The styles use the same value as `--git-row`. */
export function useTreeRowHeight(): ComputedRef<number> {
  const { isMobile } = useLayoutMode()
  return computed(() => (isMobile.value ? 44 : TREE_ROW_HEIGHT))
}
