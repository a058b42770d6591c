/*
 * Checks how the prevailing key is chosen in a tie, and that null comes back without a key or
 * layout.
 */
import { createBoundLeaf, createSplitNode, createStackNode } from '@shared/workspace/layout-tree.ts'
import { expect, test } from 'vitest'
import { dominantPaneBindingKey } from './dominant-key.ts'

const script = (scriptId: string) => createBoundLeaf({ kind: 'script', scriptId })

test('of equally common keys, the first one represents the layout', () => {
  // Both keys occur twice, in the order a, b, b, a, so a wins by coming first. The empty pane adds
  // nothing.
  const root = createSplitNode(
    'horizontal',
    createStackNode([script('a'), script('b'), createBoundLeaf()], 0),
    createSplitNode('vertical', script('b'), script('a')),
  )
  const keyOf = (binding: { kind: string; scriptId?: string }) => binding.scriptId ?? null
  expect(dominantPaneBindingKey(root, keyOf)).toBe('a')
  expect(dominantPaneBindingKey(root, () => null)).toBeNull()
  expect(dominantPaneBindingKey(null, keyOf)).toBeNull()
})
