/*
 * Checks two rules of the node catalog: written variables need a description in `gives`, and node
 * names are unique across groups.
 */
import { expect, it } from 'vitest'
import { AUTOMATION_NODES, NODE_GROUPS } from './node-catalog.ts'

it('describes the content of every variable that a node writes', () => {
  const unsaid = Object.entries(AUTOMATION_NODES).flatMap(([type, { fields, gives = {} }]) =>
    Object.entries(fields)
      .filter(([key, field]) => field.kind === 'variable' && !field.isSession && !gives[key])
      .map(([key]) => `${type}.${key}`),
  )
  expect(unsaid).toEqual([])
})

it('has a name of its own for every node, as of two with the same name one would be lost', () => {
  // AUTOMATION_NODES merges equal names into one key, while this list keeps both.
  const names = NODE_GROUPS.flatMap(({ nodes }) => Object.keys(nodes))
  expect(names.toSorted()).toEqual(Object.keys(AUTOMATION_NODES).toSorted())
})
