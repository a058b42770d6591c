/*
 * Tests the layout of whole graphs and the choice of a place for a single new node. The expected
 * coordinates are written out, so they change with the spacing constants.
 */
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import { expect, it } from 'vitest'
import { nextFreeSlot, tidyAutomationGraph } from './tidy-graph.ts'

// Each letter is a node, in array order. Unlinked nodes form separate parts with an empty row
// between them, hence 400 for `b`. In the last case `b` precedes `c` despite the array order,
// because equal heights are sorted by id.
it.each([
  ['a>b b>c', 'abc', { a: [80, 120], b: [320, 120], c: [560, 120] }],
  ['', 'ab', { a: [80, 120], b: [80, 400] }],
  ['a>b a>c', 'acb', { a: [80, 120], b: [320, 120], c: [320, 260] }],
])('lays out %s', (links, ids, places) => {
  const nodes = [...ids].map(id => createAutomationNode('setVariableAction', { x: 0, y: 0 }, id))
  const edges = links
    .split(' ')
    .filter(Boolean)
    .map(id => {
      const [source = '', target = ''] = id.split('>')
      return { id, source, target, sourceHandle: null }
    })
  const tidy = tidyAutomationGraph({ nodes, edges, viewport: null })
  expect(Object.fromEntries(tidy.nodes.map(({ id, position: { x, y } }) => [id, [x, y]]))).toEqual(places)
})
// Only the number of nodes is checked, since the columns of a cycle depend on where the passes
// stop.
it('ends even if the graph contains a cycle', () => {
  const nodes = ['a', 'b'].map(id => createAutomationNode('setVariableAction', { x: 0, y: 0 }, id))
  const edge = (source: string, target: string) => ({ id: source, source, target, sourceHandle: null })
  expect(
    tidyAutomationGraph({ nodes, edges: [edge('a', 'b'), edge('b', 'a')], viewport: null }).nodes,
  ).toHaveLength(2)
})
it('places a trigger left of the first step, and a second one below it', () => {
  const graph = {
    nodes: [createAutomationNode('runScriptAction', { x: 320, y: 120 })],
    edges: [],
    viewport: null,
  }
  const first = nextFreeSlot(graph, 'manualTrigger')
  expect(first).toEqual({ x: 80, y: 120 })
  // The trigger must be in the graph before the next call, or the same place would be offered
  // again.
  graph.nodes.push(createAutomationNode('manualTrigger', first))
  expect(nextFreeSlot(graph, 'cronTrigger')).toEqual({ x: 80, y: 260 })
})
