/*
 * Sends mark payloads through parseShellIntegrationMark and one parser in the given order, and
 * compares the blocks that come out. Each block is written as id, command, status, exit code and
 * duration with bars between; null fields turn into empty text.
 */
import { expect, test } from 'vitest'
import {
  createShellIntegrationParser,
  formatBlockDuration,
  parseShellIntegrationMark,
} from './shell-command-blocks.ts'

/** The blocks that the marks started or ended. */
function run(payloads: string[]): string[] {
  // Ids count up within a parser, so a new one for each case makes them start at 1.
  const parser = createShellIntegrationParser()
  return payloads.flatMap(payload => {
    const mark = parseShellIntegrationMark(payload)
    const block = mark && parser.accept(mark)
    if (!block) return []
    const { id, command, status, exitCode, durationMs } = block
    return [[id, command, status, exitCode, formatBlockDuration(durationMs)].join('|')]
  })
}

// A finer time is cut to 13 digits: 1700000001234567 becomes 1700000001234, which is 1234 ms after
// the start and shows as `1.2s`. In the case of a lost end, the second `C` starts nothing, `D;1`
// ends block 1, and `D;0` finds no block to end.
test.each([
  ['a line with semicolons', ['E;echo a;b', 'C', 'D;0'], ['1|echo a;b|running||', '1|echo a;b|done|0|']],
  ['escaped text', ['E;echo \\\\x41\\x3b\\x0als', 'C'], ['1|echo \\x41;\nls|running||']],
  [
    'times in milliseconds or finer',
    ['E;x', 'C;OrvoTime=1700000000000;OrvoCwd=/a', 'D;130;OrvoTime=1700000001234567'],
    ['1|x|running||', '1|x|failed|130|1.2s'],
  ],
  [
    'durations of minutes',
    ['E;x', 'C;OrvoTime=1700000000000', 'D;0;OrvoTime=1700001082100'],
    ['1|x|running||', '1|x|done|0|18m 2s'],
  ],
  [
    'a clock set back, and no exit code',
    ['E;x', 'C;OrvoTime=9', 'D;;OrvoTime=5'],
    ['1|x|running||', '1|x|done||0ms'],
  ],
  ['a lost end', ['E;x', 'C', 'E;y', 'C', 'D;1', 'D;0'], ['1|x|running||', '1|x|failed|1|']],
  ['nothing entered', ['E; ', 'C', 'D;0', 'P;OrvoCwd=/'], []],
  ['a line given up at the next prompt', ['E;x', 'A', 'B', 'C'], []],
])('%s', (_, payloads, blocks) => expect(run(payloads)).toEqual(blocks))
