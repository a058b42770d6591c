import { expect, test } from 'vitest'
import { enqueue, toQueuedPrompt } from './prompt-queue.ts'

test('what is said into a turn reaches the agent in the order in which it was said', () => {
  const say = (prompt: string, queuePolicy: 'queue' | 'steer') =>
    toQueuedPrompt({ prompt, queuePolicy }, () => [])
  let queue = [say('later', 'queue')]
  for (const text of ['one', 'two']) queue = enqueue(queue, say(text, 'steer'))
  queue = enqueue(queue, say('now', 'steer'), true)
  expect(queue.map(({ text }) => text)).toEqual(['now', 'one', 'two', 'later'])
})
