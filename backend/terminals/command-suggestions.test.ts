import { expect, test } from 'vitest'
import { readSuggestedCommand } from './command-suggestions.ts'

test.each([
  ['ls -l\n', 'ls -l'],
  ['```bash\ngit log --oneline | head\n```', 'git log --oneline | head'],
  ['`pwd`', 'pwd'],
  ['$ echo `date`', 'echo `date`'],
  ['`a` && `b`', '`a` && `b`'],
  ['  ', ''],
])('%j is the command %j', (raw, command) => expect(readSuggestedCommand(raw)).toBe(command))
