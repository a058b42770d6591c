import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { expect, test } from 'vitest'
import type { DiffFile } from '../git/diff-types.ts'
import { buildReviewThreadsText, formatFileDiffExcerpt } from './ai-context-texts.ts'

const file = { path: 'a.ts', kind: 'modified', additions: 1, deletions: 1 } as DiffFile
const lines = (count: number) => Array.from({ length: count }, (_, i) => `line ${i + 1}`)

test('the excerpt of a long file contains its changes, not its beginning', () => {
  const oldText = lines(2000).join('\n')
  const newText = lines(2000).with(1499, 'changed').join('\n')
  expect(formatFileDiffExcerpt(file, { oldText, newText }).split('\n')).toEqual([
    'M a.ts (+1 −1)',
    '@@ -1497 +1497 @@',
    ' line 1497',
    ' line 1498',
    ' line 1499',
    '-line 1500',
    '+changed',
    ' line 1501',
    ' line 1502',
    ' line 1503',
  ])
})

test('an excerpt that is cut off says at which line', () => {
  const excerpt = formatFileDiffExcerpt(file, { oldText: null, newText: lines(2000).join('\n') })
  expect(excerpt.length).toBeLessThan(1500)
  expect(excerpt).toMatch(/\n… diff truncated after \d+ of 2000 lines\.$/)
})

test.each([
  ['that could not be loaded', null],
  ['that was only moved', { oldText: 'same', newText: 'same' }],
])('a file %s says that there is no diff', (_, texts) => {
  expect(formatFileDiffExcerpt(file, texts)).toContain('(no textual diff available')
})

test('the threads for the agent leave out resolved and outdated ones', () => {
  const thread = (body: string, change: Partial<ReviewThread> = {}) =>
    ({
      path: 'a.ts',
      line: 3,
      side: 'RIGHT',
      comments: [{ authorLogin: 'ann', body }],
      ...change,
    }) as ReviewThread
  const threads = [
    thread('Open'),
    thread('Settled', { isResolved: true }),
    thread('Moved', { outdated: true }),
    thread('Settled and moved', { isResolved: true, outdated: true }),
  ]
  const { text, threadCount } = buildReviewThreadsText('ann/app', 1, threads)
  expect(threadCount).toBe(1)
  expect(text).toContain('Open')
  expect(text).not.toContain('Settled')
  expect(text).toContain('1 outdated thread was left out')
})
