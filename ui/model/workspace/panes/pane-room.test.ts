import { expect, test } from 'vitest'
import { insertIntoLayout } from '@shared/workspace/layout-edits.ts'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { findRoomBeside } from './pane-room.ts'

test.each<[{ width: number; height: number; isThread?: boolean }, ('right' | 'bottom' | null)[]]>([
  [{ width: 2200, height: 1300 }, ['right', 'right', 'bottom', 'bottom', null]],
  [{ width: 780, height: 640 }, ['right', 'bottom', null]],
  [{ width: 600, height: 900, isThread: true }, ['bottom', null]],
])('in %o, new panes are placed where they are large enough', (area, zones) => {
  let root: LayoutNode = createBoundLeaf()
  let focused = root.id
  for (const zone of zones) {
    expect(findRoomBeside(root, focused, area, area)).toBe(zone)
    const added = createBoundLeaf()
    root = insertIntoLayout(root, focused, zone ?? 'right', added)
    focused = added.id
  }
})
