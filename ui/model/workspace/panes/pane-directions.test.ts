import { createBoundLeaf, createSplitNode } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { expect, it } from 'vitest'
import { findPaneInDirection } from './pane-directions.ts'

const pane = (id: string): LayoutNode => ({ ...createBoundLeaf(), id })
const row = (first: LayoutNode, second: LayoutNode) => createSplitNode('horizontal', first, second)
const column = (ratio: number, first: string, second: string): LayoutNode => ({
  ...createSplitNode('vertical', pane(first), pane(second)),
  ratio,
})

it('moves to the most recently used of the adjacent panes', () => {
  const root = row(pane('git'), column(0.3, 'agent', 'terminal'))
  expect(findPaneInDirection(root, 'git', 'right')).toBe('terminal')
  expect(findPaneInDirection(root, 'git', 'right', ['git', 'agent', 'terminal'])).toBe('agent')
})

it('stays in the same row if the dividers are slightly off', () => {
  const root = row(column(0.5, 'a', 'b'), column(0.55, 'c', 'd'))
  expect(findPaneInDirection(root, 'b', 'right', ['b', 'c'])).toBe('d')
})
