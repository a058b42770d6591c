import { expect, test } from 'vitest'
import { plainFailure } from './errors.ts'

const inner = JSON.stringify({ error: { code: 400, message: 'The key is not valid.' } })
test.each([
  [
    `Gemini could not finish: ${inner}. Send it again.`,
    'Gemini could not finish: The key is not valid. Send it again.',
  ],
  [`429 ${JSON.stringify({ error: { message: `${inner}\n` } })}`, '429 The key is not valid.'],
  ['{"error":"Overloaded"}', 'Overloaded'],
  ['agent-unavailable:binary-missing:No {name} there {', 'No {name} there {'],
  [
    "agent-not-started:Nothing was started, because you don't trust till.",
    "Nothing was started, because you don't trust till.",
  ],
  ['disk-space-hard:Only 1 GB is free.', 'Only 1 GB is free.'],
  ['It said {"code":3}', 'It said {"code":3}'],
])('%s', (error, said) => expect(plainFailure(error)).toBe(said))
