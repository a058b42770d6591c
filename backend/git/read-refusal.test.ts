import { expect, test } from 'vitest'
import { readRefusal } from './read-refusal.ts'

const PROGRESS = ['Backing up original state...', 'Running tasks for staged files...', 'Cleaning up...']
  .flatMap(step => [`[STARTED] ${step}`, `[COMPLETED] ${step}`])
  .concat(Array.from({ length: 9 }, (_, i) => `[STARTED] ${i}`))
  .join('\n')

test.each([
  [
    'a linter behind its progress',
    `${PROGRESS}\n\n✖ eslint:\n\na.js\n  1:7  error  'a' is never used\n\n✖ 1 problem\n`,
    "✖ eslint:\na.js\n  1:7  error  'a' is never used\n✖ 1 problem",
  ],
  ['colours and a progress bar', '10 %\r100 %\n\n\u001B[31mtoo long\u001B[0m\n', '100 %\ntoo long'],
  ['a single long paragraph', PROGRESS, PROGRESS.split('\n').slice(-12).join('\n')],
  ['a merge', "No ticket.\nNot committing merge; use 'git commit' to complete the merge.\n", 'No ticket.'],
  ['silence', '\n', ''],
])('the reason of a refusal: %s', (_, output, message) => {
  expect(readRefusal(output).message).toBe(message)
})
