/*
 * Checks how a prompt's text is cut into mentions, tasks, links and plain text, including input
 * that only looks like a mention or a task.
 */
import { expect, test } from 'vitest'
import { segmentPromptText, splitFileMentions } from './prompt-text-segments.ts'

/**
 * Writes a mention as `<path>`, so that each case can list its segments as strings.
 */
const draw = (text: string) =>
  splitFileMentions(text).map(segment => (segment.kind === 'text' ? segment.value : `<${segment.path}>`))
test.each([
  ['See @src/a.ts, then go', ['See ', '<src/a.ts>', ', then go']],
  ['me@example.org', ['me@example.org']],
  ['(@x) and @)', ['(@x) and @)']],
  ['@...', ['@...']],
  ['@C:\\log.txt', ['<C:\\log.txt>']],
  ['', ['']],
  ['@a\n@b', ['<a>', '\n', '<b>']],
])('splits %j into %j', (text, expected) => {
  expect(draw(text)).toEqual(expected)
})

test('finds known tasks written as "task#12", and links beside them', () => {
  const resolve = (number: number) => (number === 12 ? { number } : null)
  // The bare `#12`, `mytask#12` and the unknown `task#13` stay together in the one text segment
  // between the task and the link.
  const segments = segmentPromptText('task#12 #12 mytask#12 task#13 https://example.org', ['/p'], resolve)
  expect(segments.map(({ kind }) => kind)).toEqual(['task', 'text', 'link'])
  expect(segmentPromptText('task#12', ['/p'])).toEqual([{ kind: 'text', value: 'task#12' }])
  expect(segmentPromptText('Not </b> but /b', ['/p']).map(({ kind }) => kind)).toEqual(['text', 'link'])
})
