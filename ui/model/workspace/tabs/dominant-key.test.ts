import { createBoundLeaf, createSplitNode, createStackNode } from '@shared/workspace/layout-tree.ts'
import { expect, test } from 'vitest'
import { reorderAiPaneThreadTabs } from '../panes/ai-panes.ts'
import { dominantPaneBindingKey } from './dominant-key.ts'

const script = (scriptId: string) => createBoundLeaf({ kind: 'script', scriptId })

test('the first of equally common keys stands for a layout', () => {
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

test('threads of a pane change places only when that changes something', () => {
  const root = createBoundLeaf({ kind: 'ai', threadTabs: ['a', 'b', 'c'] } as never)
  const move = (from: string, to: string) =>
    reorderAiPaneThreadTabs({ root }, root.id, from, to, 'after')?.threadTabs
  expect(move('a', 'c')).toEqual(['b', 'c', 'a'])
  expect(move('b', 'a')).toBeUndefined()
  expect(move('a', 'gone')).toBeUndefined()
})
