import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import { type Box, placeLayout } from '@/model/workspace/panes/pane-boxes.ts'

/** A place in a tab's layout, with the panes that are stacked there. */
export interface LayoutSlot {
  slotId: string
  box: Box
  panes: readonly LayoutLeaf[]
  activeIndex: number
}

export function listLayoutSlots(root: LayoutNode | null): LayoutSlot[] {
  return placeLayout(root).panes.flatMap(({ pane, stack, shown, box }) => {
    if (!shown) return []
    if (!stack) return { slotId: pane.id, box, panes: [pane], activeIndex: 0 }
    return { slotId: stack.id, box, panes: stack.panes, activeIndex: stack.panes.indexOf(pane) }
  })
}
