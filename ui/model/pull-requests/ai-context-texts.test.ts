/*
 * Checks the texts that describe file diffs and review threads to an agent. The diff tests use
 * generated files of 2000 numbered lines, so that the expected places can be read from the line
 * texts themselves.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { expect, test } from 'vitest'
import type { DiffFile } from '../git/diff-types.ts'
import { buildAddressThreadsPrompt, formatFileDiffExcerpt } from './ai-context-texts.ts'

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
  // The limit of 1400 characters covers neither the header nor the closing note, so the bound here
  // leaves some room for both.
  expect(excerpt.length).toBeLessThan(1500)
  expect(excerpt).toMatch(/\n… diff truncated after \d+ of 2000 lines\.$/)
})

test.each([
  ['that could not be loaded', null],
  ['that was only moved', { oldText: 'same', newText: 'same' }],
])('a file %s says that there is no diff', (_, texts) => {
  expect(formatFileDiffExcerpt(file, texts)).toContain('(no textual diff available')
})

test('the prompt counts the open threads, and names those that it lacks with the tool that reads them', () => {
  const thread = (id: number, change: Partial<ReviewThread> = {}) =>
    ({ id, path: 'a.ts', line: id, side: 'RIGHT', comments: [], ...change }) as unknown as ReviewThread
  // Threads 1 and 2 are open, and only thread 4 counts as outdated. Thread 5 is resolved as well,
  // so it appears in neither count.
  const threads = [
    thread(1),
    thread(2),
    thread(3, { isResolved: true }),
    thread(4, { outdated: true }),
    thread(5, { isResolved: true, outdated: true }),
  ]
  const name = { repoFullName: 'ann/app', number: 1 }
  // Thread 2 is passed as too long, which leaves one of the two open threads attached.
  const prompt = buildAddressThreadsPrompt({ ...name, pullId: pullRequestId(name) }, threads, [threads[1]!])
  for (const part of [
    'the 2 review threads',
    '1 of them are attached',
    'get_pull_request_comments {"pull_request":"ann/app#1","thread_ids":["2"]}:\n- a.ts:2 (new)\n',
    '1 outdated thread was left out',
  ])
    expect(prompt).toContain(part)
})
