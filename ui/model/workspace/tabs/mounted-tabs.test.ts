import { expect, test } from 'vitest'
import { computeMountedTabIds } from './mounted-tabs.ts'

test.each([
  ['keeps what was shown last', 'abc', 'abc', 'a', 1, 'ca'],
  ['keeps all within the budget', 'abc', 'abc', 'a', 4, 'bca'],
  ['drops closed tabs', 'ac', 'abc', 'a', 4, 'ca'],
  ['keeps only the shown one without a budget', 'abc', 'abc', 'b', 0, 'b'],
])('%s', (_, tabs, previous, active, budget, mounted) => {
  expect(computeMountedTabIds([...tabs], [...previous], active, budget).join('')).toBe(mounted)
})
test('gives the same list when nothing changed', () => {
  const previous = ['b', 'a']
  expect(computeMountedTabIds(['a', 'b'], previous, 'a', 4)).toBe(previous)
})
