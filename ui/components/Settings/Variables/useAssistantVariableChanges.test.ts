import { expect, test } from 'vitest'
import { describeVariableChanges } from './useAssistantVariableChanges.ts'

const variable = (name: string, value: unknown = 1, id = name) => ({ id, name, value, description: '' })
const [a, b, c] = [variable('A'), variable('B'), variable('C')]

test.each([
  ['an unchanged list', [a], [variable('A')], ''],
  ['all kinds of changes', [a, c], [b, variable('A', { x: 2 })], 'Added B; changed A; removed C'],
  ['a renamed variable', [a], [variable('Z', 1, 'A')], 'Changed Z'],
  ['more than three names', [], [a, b, c, variable('D'), variable('E')], 'Added A, B, C +2 more'],
])('describes %s', (_, before, after, text) => {
  expect(describeVariableChanges(before, after)).toBe(text)
})
