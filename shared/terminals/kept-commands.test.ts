import { expect, test } from 'vitest'
import { describeCommands, mayBeKept } from './kept-commands.ts'

test.each([
  ['mysql -h db -u shop -phorse shop', false],
  ['mysqldump -phorse shop > dump.sql', false],
  ['sshpass -p horse ssh host', false],
  ['curl -s -u me:horse https://shop.example', false],
  ['docker login -u me -p horse', false],
  ['mysql -u shop -p shop', true],
  ['mkdir -p src/parts', true],
  ['docker run -p8080:80 shop', true],
  ['curl -u me https://shop.example:8080', true],
])('%s: may be kept: %s', (command, isKept) => expect(mayBeKept(command)).toBe(isKept))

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
