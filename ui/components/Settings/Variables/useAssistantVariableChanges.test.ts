import { expect, test } from 'vitest'
import { describeVariableChanges } from './useAssistantVariableChanges.ts'

const variable = (name: string, value: unknown = 1, id = name) => ({ id, name, value, description: '' })
const [a, b, c] = [variable('A'), variable('B'), variable('C')]

test.each([
  ['nothing', [a], [variable('A')], ''],
  ['all kinds of changes', [a, c], [b, variable('A', { x: 2 })], 'Added B; changed A; removed C'],
  ['another name', [a], [variable('Z', 1, 'A')], 'Changed Z'],
  ['more than there is room for', [], [a, b, c, variable('D'), variable('E')], 'Added A, B, C +2 more'],
])('tells %s', (_, before, after, text) => {
  expect(describeVariableChanges(before, after)).toBe(text)
})
