import { expect, test } from 'vitest'
import { describeCommands } from './kept-commands.ts'

test("an agent gets neither hidden commands nor secrets in a program's output", () => {
  const runs = [
    { command: ' export KEY=abc', output: 'exported abc' },
    { command: 'export API_TOKEN=abc', output: '' },
    { command: 'npm test', output: 'SyntaxError: Unexpected token: }' },
    {
      command: 'env',
      output: 'HOME=/home/me\nSTRIPE_SECRET_KEY=sk_live_1\nDB=postgres://me:word@host/shop',
    },
    { command: 'cat notes', output: 'use ghp_abcdefghijklmnopqrstuvwxyz0123456789' },
  ]
  expect(describeCommands(runs)).toBe(
    [
      '$ npm test\nSyntaxError: Unexpected token: }',
      '$ env\nHOME=/home/me\nSTRIPE_SECRET_KEY=•••\nDB=postgres://•••@host/shop',
      '$ cat notes\nuse •••',
    ].join('\n'),
  )
})
