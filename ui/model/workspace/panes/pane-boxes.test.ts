import { createBoundLeaf, createSplitNode, createStackNode } from '@shared/workspace/layout-tree.ts'
import { expect, test } from 'vitest'
import { borderedStretch, borderRevealOrigin, placeLayout } from './pane-boxes.ts'

const [a, b, c, d] = [1, 2, 3, 4].map(() => createBoundLeaf())
const right = { ...createSplitNode('vertical', b!, createStackNode([c!, d!], 1)), ratio: 0.25 }
const { panes, stacks, dividers } = placeLayout(createSplitNode('horizontal', a!, right))
const boxOf = (id: string) => panes.find(({ pane }) => pane.id === id)!.box

test('each pane has a place, and panes of a stack share one', () => {
  expect(boxOf(a!.id)).toEqual({ left: 0, top: 0, width: 0.5, height: 1 })
  expect(boxOf(b!.id)).toEqual({ left: 0.5, top: 0, width: 0.5, height: 0.25 })
  expect(boxOf(c!.id)).toEqual({ left: 0.5, top: 0.25, width: 0.5, height: 0.75 })
  expect(panes.filter(({ shown }) => !shown).map(({ pane }) => pane.id)).toEqual([c!.id])
  expect(stacks.map(({ box }) => box)).toEqual([boxOf(d!.id)])
})
test('borderedStretch finds the part of a divider that touches a pane', () => {
  const [middle, cross] = dividers
  expect(borderedStretch(middle!, boxOf(b!.id))).toEqual({ from: 0, to: 0.25 })
  expect(borderedStretch(middle!, boxOf(c!.id))).toEqual({ from: 0.25, to: 1 })
  expect(borderedStretch(cross!, boxOf(c!.id))).toEqual({ from: 0, to: 1 })
  expect(borderedStretch(cross!, boxOf(a!.id))).toBeNull()
})
test('the border is revealed from the side of the previously focused pane', () => {
  expect(borderRevealOrigin(boxOf(a!.id), boxOf(b!.id))).toEqual({ x: 0, y: 1 })
  expect(borderRevealOrigin(boxOf(c!.id), boxOf(a!.id))).toEqual({ x: 1, y: 0.625 })
})
