/*
 * Searches the real emoji list for at most three results, covering related words, usage as the
 * tie-breaker, a leading colon and a query without matches.
 */
import { expect, test } from 'vitest'
import { loadEmoji, searchEmoji } from './emoji.ts'

test('a search also matches related words, but prefers names', async () => {
  const all = await loadEmoji()
  const find = (query: string, usage = new Map<string, number>()) =>
    searchEmoji(all, query, usage, 3).map(({ emoji }) => emoji)
  expect(find('thanks')[0]).toBe('🙏')
  expect(find('happy')).toContain('😄')
  expect(find('happy', new Map([['🥳', 2]]))[0]).toBe('🥳')
  expect(find(':joy')[0]).toBe('😂')
  expect(find('no such thing')).toEqual([])
})
