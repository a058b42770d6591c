import { onBeforeUnmount, onMounted, watch } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import type { DiffPlace, DiffScrollAnchor } from './useDiffScrollAnchor.ts'
import type { DiffViewerRows } from './useDiffViewerRows.ts'

/** Stores the scroll position of a diff and restores it when its pane is mounted again. */
export function useKeptDiffPlace(
  name: () => string | undefined,
  viewer: DiffViewerRows,
  anchor: DiffScrollAnchor,
) {
  const scope = usePaneScope()
  // Whether the diff fills its pane. A diff inside another view must not change the position that is stored for the pane.
  const isOwn = scope !== null && scope.host.kind !== 'embedded'
  const place = useWorkspaceDraft<DiffPlace | null>(
    () => (isOwn && name() ? ['diff-place', name()!] : null),
    () => null,
  )
  onBeforeUnmount(() => (place.value.value = anchor.findReadLine()))

  const wanted = place.value.value
  /** Scrolls to the stored position, unless the person has scrolled already. Returns false while the file isn't listed yet. */
  function restore(): boolean {
    if (!wanted || anchor.hasMoved()) return true
    const isListed = viewer.rows.value.fileHeaderIndex.has(wanted.fileKey)
    if (isListed) anchor.scrollToLine(wanted.fileKey, wanted.side, wanted.line)
    return isListed
  }
  onMounted(() => {
    if (restore()) return
    const stop = watch(viewer.rows, () => restore() && stop(), { flush: 'post' })
  })
}
