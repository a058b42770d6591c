/*
 * Checks how `describeHistory` fits a conversation into its limits, for a single long message and
 * for a long row of turns.
 */
import type { AiTurn } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { describeHistory } from './build-prompt.ts'

const say = (role: 'user' | 'assistant', text: string, path?: string) =>
  ({
    role,
    items: [
      { kind: 'text', segment: { text } },
      ...(path ? [{ kind: 'attachment', attachment: { name: 'shot.png', path } }] : []),
    ],
  }) as unknown as AiTurn

test('an agent that takes over learns what was asked before a long answer, and where the pictures are', () => {
  const long = `Begin ${'x'.repeat(50_000)} end`
  const history = describeHistory([say('user', 'Look at this', '/tmp/shot.png'), say('assistant', long)])
  // The answer has 6 + 50,000 + 4 = 50,010 characters. 20,000 of them stay, half from each end, so
  // 30,010 are left out.
  expect(history).toMatch(
    /^Person: Look at this\n\(Attached: \/tmp\/shot\.png\)\n\nYou: Begin x+\n\(30010 characters left out\)\nx+ end$/,
  )
})

test('an agent that takes over is told that the beginning of a very long conversation is missing', () => {
  const turns = Array.from({ length: 400 }, (_, n) => say('user', `Request ${n} ${'x'.repeat(1000)}`))
  const history = describeHistory(turns)
  expect(history).toMatch(/^\(The beginning of the conversation is left out\.\)\n\nPerson: Request \d+ /)
  expect(history).toContain('Request 399')
  // The limit of 100,000 counts the texts of the turns, but not the speakers and blank lines added
  // around them, hence the margin.
  expect(history.length).toBeLessThan(110_000)
})
