import { onBeforeUnmount, onMounted, watch } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
import type { DiffPlace, DiffScrollAnchor } from './useDiffScrollAnchor.ts'
import type { DiffViewerRows } from './useDiffViewerRows.ts'

/** Who comes back to a diff reads on where they were, though its pane was built anew meanwhile. */
export function useKeptDiffPlace(
  name: () => string | undefined,
  viewer: DiffViewerRows,
  anchor: DiffScrollAnchor,
) {
  const scope = usePaneScope()
  // A view that shows the pane for a moment begins where it wants to, and leaves the place as it was.
  const isOwn = scope !== null && scope.host.kind !== 'embedded'
  const place = useWorkspaceDraft<DiffPlace | null>(
    () => (isOwn && name() ? ['diff-place', name()!] : null),
    () => null,
  )
  onBeforeUnmount(() => (place.value.value = anchor.findReadLine()))

  const wanted = place.value.value
  /** Gives whether that is settled. What the pane was opened for comes first. */
  function restore(): boolean {
    if (!wanted || anchor.hasMoved()) return true
    const isThere = viewer.rows.value.fileHeaderIndex.has(wanted.fileKey)
    if (isThere) anchor.scrollToLine(wanted.fileKey, wanted.side, wanted.line)
    return isThere
  }
  onMounted(() => {
    if (restore()) return
    const stop = watch(viewer.rows, () => restore() && stop(), { flush: 'post' })
  })
}
