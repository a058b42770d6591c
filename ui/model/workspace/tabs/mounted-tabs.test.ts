/*
 * Checks which tabs stay mounted, in which order, and that an unchanged list keeps its identity.
 */
import { expect, test } from 'vitest'
import { computeMountedTabIds } from './mounted-tabs.ts'

// Letters are tab ids. In the first row, c is the latest besides a, so a budget of 1 keeps c and
// drops b.
test.each([
  ['keeps the most recently shown tab', 'abc', 'abc', 'a', 1, 'ca'],
  ['keeps all within the budget', 'abc', 'abc', 'a', 4, 'bca'],
  ['drops closed tabs', 'ac', 'abc', 'a', 4, 'ca'],
  ['keeps only the active tab without a budget', 'abc', 'abc', 'b', 0, 'b'],
])('%s', (_, tabs, previous, active, budget, mounted) => {
  expect(computeMountedTabIds([...tabs], [...previous], active, budget).join('')).toBe(mounted)
})
test('returns the same list if nothing changed', () => {
  const previous = ['b', 'a']
  expect(computeMountedTabIds(['a', 'b'], previous, 'a', 4)).toBe(previous)
})
