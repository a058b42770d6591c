/*
 * Changes the selection and list size stored in a library pane's binding, through `updateLeaf`.
 * Panes with another kind of binding are left alone.
 */
import { bindLeaf } from '@shared/workspace/layout-tree.ts'
import type { PaneViewState } from './pane-view-state.ts'

export interface LibraryPaneView {
  /** Changes what a library pane shows. A field that is left out keeps its value. `selectedArtifactId: null` selects nothing. */
  updateLibraryPaneView: (
    paneId: string,
    view: { selectedArtifactId?: string | null; listSize?: number | null },
  ) => void
}

export function createLibraryPaneViewUpdater({
  updateLeaf,
}: Pick<PaneViewState, 'updateLeaf'>): LibraryPaneView {
  return {
    updateLibraryPaneView(paneId, view) {
      updateLeaf(paneId, leaf => {
        if (leaf.binding?.kind !== 'libraryContent') return leaf
        const { selectedArtifactId: selected, listSize: size, ...rest } = leaf.binding
        // Undefined keeps the selection, while null or an empty string becomes undefined and so
        // clears it.
        const nextSelected =
          view.selectedArtifactId === undefined ? selected : view.selectedArtifactId || undefined
        // Null keeps the old size here, so a stored size can be replaced but not removed.
        const nextSize = view.listSize ?? size
        if (nextSelected === selected && nextSize === size) return leaf
        // `rest` lacks both fields, so a cleared selection leaves no key behind.
        return bindLeaf(leaf, {
          ...rest,
          ...(nextSize !== undefined && { listSize: nextSize }),
          ...(nextSelected && { selectedArtifactId: nextSelected }),
        })
      })
    },
  }
}
