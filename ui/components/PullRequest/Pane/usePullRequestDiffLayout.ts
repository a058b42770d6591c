/*
 * Offers the diff layout stored on a pane as two writable refs, for the tree size and the file
 * list mode. Both read one normalized value and write through the store.
 */
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { computed, type WritableComputedRef } from 'vue'
import { normalizeDiffLayout, type PullRequestDiffLayout } from '@/model/pull-requests/pane-view-state.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function usePullRequestDiffLayout(pane: () => LayoutLeaf): {
  [Field in keyof PullRequestDiffLayout]: WritableComputedRef<PullRequestDiffLayout[Field]>
} {
  const store = useVelmora()
  const layout = computed(() => normalizeDiffLayout(pane().pullRequestDiffLayout))
  const field = <Field extends keyof PullRequestDiffLayout>(name: Field) =>
    computed<PullRequestDiffLayout[Field]>({
      get: () => layout.value[name],
      // The other field is copied along, because the store receives the whole layout.
      set: value => store.setPullRequestDiffLayout(pane().id, { ...layout.value, [name]: value }),
    })
  return { treeSize: field('treeSize'), fileListMode: field('fileListMode') }
}
