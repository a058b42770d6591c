import { expect, it } from 'vitest'
import { AUTOMATION_NODES } from './node-catalog.ts'

it('describes the content of every variable that a node writes', () => {
  const unsaid = Object.entries(AUTOMATION_NODES).flatMap(([type, { fields, gives = {} }]) =>
    Object.entries(fields)
      .filter(([key, field]) => field.kind === 'variable' && !field.isSession && !gives[key])
      .map(([key]) => `${type}.${key}`),
  )
  expect(unsaid).toEqual([])
})
