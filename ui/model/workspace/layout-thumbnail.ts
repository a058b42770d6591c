/*
 * Turns a layout tree into rectangles, each with the binding kinds of the panes at that place, the
 * shown pane's before those stacked behind it.
 */
import { findStackOfPane, findLeaf, listPaneRects } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode, PaneRect } from '@shared/workspace/layout-types.ts'
import type { PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'

export interface ThumbnailRect extends Pick<PaneRect, 'left' | 'top' | 'right' | 'bottom'> {
  /** The visible pane's kind, then those of the other panes in its stack. */
  kinds: PaneBindingKind[]
}
export function layoutThumbnailRects(root: LayoutNode | null): ThumbnailRect[] {
  return listPaneRects(root).map(({ paneId, left, top, right, bottom }) => {
    const shown = findLeaf(root, paneId)!
    const behind = findStackOfPane(root, paneId)?.panes.filter(({ id }) => id !== paneId) ?? []
    // Flattening drops panes without a binding, so a rectangle whose panes are all unbound gets an
    // empty list.
    const kinds = [shown, ...behind].flatMap(({ binding }) => binding?.kind ?? [])
    return { left, top, right, bottom, kinds }
  })
}
