import { expect, test } from 'vitest'
import { readRefusal } from './read-refusal.ts'

const PROGRESS = ['Backing up original state...', 'Running tasks for staged files...', 'Cleaning up...']
  .flatMap(step => [`[STARTED] ${step}`, `[COMPLETED] ${step}`])
  .concat(Array.from({ length: 9 }, (_, i) => `[STARTED] ${i}`))
  .join('\n')

test.each([
  [
    'a linter behind its progress',
    `${PROGRESS}\n\n✖ eslint:\n\na.js\n  1:7  error  'a' is never used\n  2:1  error  No\n\n✖ 2 problems\n\nfailed\nbye\n`,
    "✖ eslint:\na.js\n  1:7  error  'a' is never used\n  2:1  error  No\n✖ 2 problems\nfailed\nbye",
  ],
  [
    'a check of the message right below the progress of another tool',
    `${PROGRESS}\n✖ type may not be empty\n\n✖ found 1 problem\n\nfailed\n`,
    '[STARTED] 5\n[STARTED] 6\n[STARTED] 7\n[STARTED] 8\n✖ type may not be empty\n✖ found 1 problem\nfailed',
  ],
  ['colours and a progress bar', '10 %\r100 %\n\n\u001B[31mtoo long\u001B[0m\n', '100 %\ntoo long'],
  ['a single long paragraph', PROGRESS, PROGRESS.split('\n').slice(-7).join('\n')],
  ['a merge', "No ticket.\nNot committing merge; use 'git commit' to complete the merge.\n", 'No ticket.'],
  ['silence', '\n', ''],
])('the reason of a refusal: %s', (_, output, message) => {
  expect(readRefusal(output).message).toBe(message)
})
