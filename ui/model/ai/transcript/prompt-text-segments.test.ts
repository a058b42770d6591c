import { expect, test } from 'vitest'
import { segmentPromptText, splitFileMentions } from './prompt-text-segments.ts'

const draw = (text: string) =>
  splitFileMentions(text).map(segment => (segment.kind === 'text' ? segment.value : `<${segment.path}>`))
test.each([
  ['See @src/a.ts, then go', ['See ', '<src/a.ts>', ', then go']],
  ['me@example.org', ['me@example.org']],
  ['(@x) and @)', ['(@x) and @)']],
  ['@...', ['@...']],
  ['', ['']],
  ['@a\n@b', ['<a>', '\n', '<b>']],
])('%j holds the mentions %j', (text, expected) => {
  expect(draw(text)).toEqual(expected)
})

test('finds tasks by their number where it is written as one, and links beside them', () => {
  const resolve = (number: number) => (number === 12 ? { number } : null)
  const segments = segmentPromptText('task#12 #12 mytask#12 task#13 https://example.org', ['/p'], resolve)
  expect(segments.map(({ kind }) => kind)).toEqual(['task', 'text', 'link'])
  expect(segmentPromptText('task#12', ['/p'])).toEqual([{ kind: 'text', value: 'task#12' }])
  expect(segmentPromptText('Not </b> but /b', ['/p']).map(({ kind }) => kind)).toEqual(['text', 'link'])
})
