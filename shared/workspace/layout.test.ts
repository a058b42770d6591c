/*
 * Checks inserting, moving, removing, splitting and normalizing layouts. The helpers build small
 * trees whose ids are easy to predict, and `draw` turns the result into a short text, so each
 * table row compares whole layouts at a glance. The ids of splits and stacks don't appear in that
 * text, which lets nodes with newly created ids be compared too.
 */
import { expect, test } from 'vitest'
import { insertIntoLayout, movePaneInLayout, removeLayoutNode, splitWithEmptyLeaf } from './layout-edits.ts'
import { normalizeLayoutTree } from './layout-normalize.ts'
import { listPaneRects, resolveVisiblePaneId } from './layout-tree.ts'
import type { DropZone, LayoutLeaf, LayoutNode, LayoutStack } from './layout-types.ts'

/**
 * The script has the same id as the pane, so a bound pane can be recognized by one letter.
 */
const pane = (id: string, bound = true): LayoutLeaf => ({
  kind: 'terminal',
  id,
  binding: bound ? { kind: 'script', scriptId: id } : null,
  scriptId: bound ? id : null,
  titleOverride: null,
  envBindings: null,
  pinnedEnvId: null,
})
/**
 * The id is made from the pane ids, such as "[ab]", so that a row can name the whole stack as what
 * is moved or as the target.
 */
const stack = (active: number, ...ids: string[]): LayoutStack => ({
  kind: 'stack',
  id: `[${ids.join('')}]`,
  panes: ids.map(id => pane(id)),
  activeIndex: active,
})
const row = (first: LayoutNode, second: LayoutNode): LayoutNode => ({
  kind: 'split',
  id: 'row',
  direction: 'horizontal',
  ratio: 0.5,
  first,
  second,
})
/** "a|b" is side by side, "a/b" one above the other, "[a*b]" tabs with a active, and "-" an empty pane. */
function draw(node: LayoutNode | null): string {
  // An empty layout becomes an empty text, which is what removing the last pane must give.
  if (!node) return ''
  if (node.kind === 'terminal') return node.binding ? node.id : '-'
  if (node.kind === 'stack')
    return `[${node.panes.map(({ id }, i) => id + (i === node.activeIndex ? '*' : '')).join('')}]`
  return `(${draw(node.first)}${node.direction === 'horizontal' ? '|' : '/'}${draw(node.second)})`
}

// Each row gives the tree, the target's id, the zone and the expected drawing after inserting x.
// The centre of an empty pane is filled, while that of a full one is split.
test.each<[string, LayoutNode | null, string | null, DropZone, string]>([
  ['into nothing', null, null, 'center', 'x'],
  ['beside a pane that is gone', pane('a'), 'gone', 'left', '(a|x)'],
  ['left of a pane', pane('a'), 'a', 'left', '(x|a)'],
  ['onto a pane', pane('a'), 'a', 'center', '(a|x)'],
  ['into an empty pane', row(pane('a'), pane('b', false)), 'b', 'center', '(a|x)'],
  ['onto a header', pane('a'), 'a', 'header', '[ax*]'],
  ['under one of some tabs', stack(0, 'a', 'b'), 'b', 'bottom', '([a*b]/x)'],
])('inserts %s', (_, root, target, zone, expected) => {
  expect(draw(insertIntoLayout(root, target, zone, pane('x')))).toBe(expected)
})

// The list in each row holds the moved node, the target, the zone and optionally the tab before
// which it goes. Moved tabs become active, and a stack left with one pane is replaced by that
// pane.
test.each<[string, LayoutNode, [string, string, DropZone, string?], string]>([
  ['a pane onto its neighbour', row(pane('a'), pane('b')), ['a', 'b', 'header'], '[ba*]'],
  ['a pane above its neighbour', row(pane('a'), pane('b')), ['b', 'a', 'top'], '(b/a)'],
  ['onto a full pane changes nothing', row(pane('a'), pane('b')), ['a', 'b', 'center'], '(a|b)'],
  ['a tab out of a pair, beside what stays', stack(0, 'a', 'b'), ['a', 'b', 'left'], '(a|b)'],
  ['a tab out of its own stack', stack(0, 'a', 'b'), ['a', '[ab]', 'right'], '(b|a)'],
  ['a tab within its stack', stack(0, 'a', 'b', 'c'), ['a', '[abc]', 'header'], '[bca*]'],
  ['a tab before another', stack(2, 'a', 'b', 'c'), ['c', '[abc]', 'header', 'a'], '[c*ab]'],
  ['a whole stack onto a pane', row(stack(1, 'a', 'b'), pane('c')), ['[ab]', 'c', 'header'], '[cab*]'],
  ['a stack onto one of its own tabs changes nothing', stack(0, 'a', 'b'), ['[ab]', 'a', 'left'], '[a*b]'],
])('moves %s', (_, root, [moving, target, zone, before], expected) => {
  expect(draw(movePaneInLayout(root, moving, target, zone, before))).toBe(expected)
})

// Removing a tab before the active one must lower the index: with c active at 2, removing a leaves
// c active at 1. Removing the active last tab activates the one before it.
test.each<[LayoutNode, string, string]>([
  [pane('a'), 'a', ''],
  [row(pane('a'), pane('b')), 'a', 'b'],
  [stack(2, 'a', 'b', 'c'), 'a', '[bc*]'],
  [stack(2, 'a', 'b', 'c'), 'c', '[ab*]'],
  [stack(0, 'a', 'b', 'c'), 'c', '[a*b]'],
  [row(stack(0, 'a', 'b'), pane('c')), 'a', '(b|c)'],
])('removing a pane leaves no hole (%#)', (root, id, expected) => {
  expect(draw(removeLayoutNode(root, id))).toBe(expected)
})

test('splits a pane, measures panes and finds the visible one', () => {
  const root = splitWithEmptyLeaf(row(stack(1, 'a', 'b'), pane('c')), 'c', 'vertical')
  expect(draw(root)).toBe('([ab*]|(c/-))')
  expect(resolveVisiblePaneId(root, 'a')).toBe('b')
  // Four panes give three centres, because hidden tab a has no rectangle. The stack fills the left
  // half, and the right half is divided at a height of 0.5.
  expect(listPaneRects(root).map(({ centerX, centerY }) => [centerX, centerY])).toEqual([
    [0.25, 0.5],
    [0.75, 0.25],
    [0.75, 0.75],
  ])
})

test('reads old and incomplete layouts', () => {
  const stored = {
    kind: 'split',
    ratio: 7,
    first: { kind: 'terminal', id: 'a', scriptId: 's' },
    second: {
      kind: 'stack',
      panes: [{ kind: 'terminal', id: 'b', binding: { kind: 'nonsense' } }, null, { kind: 'x' }],
    },
  }
  const root = normalizeLayoutTree(stored)
  // The old `scriptId` alone binds pane a, the stack shrinks to its one usable pane, whose unknown
  // binding is dropped, and the ratio 7 is replaced by 0.5.
  expect([draw(root), root?.kind === 'split' && root.ratio]).toEqual(['(a|-)', 0.5])
  expect(normalizeLayoutTree({ kind: 'new thing' })).toBeNull()
})
