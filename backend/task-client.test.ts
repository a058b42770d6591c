import { expect, test, vi } from 'vitest'
import { TaskClient } from './task-client.ts'

const started = vi.hoisted(() => [] as (() => void)[])
vi.mock('./own-process.ts', () => ({
  startOwnProcess(_: string, __: unknown, onEnd: () => void) {
    started.push(onEnd)
    return { send() {}, close() {}, kill() {} }
  },
}))

test('what a process kept is asked for again when it was lost, and not of one that ends at once each time', async () => {
  vi.useFakeTimers()
  const client = new TaskClient<{ watch: () => null }>('test', 'interrupted')
  const answers: Promise<unknown>[] = []
  const ask = () => answers.push(client.run('watch', undefined).catch((error: Error) => error.message))
  client.onLost = ask
  ask()
  vi.advanceTimersByTime(60_000)
  started[0]!()
  expect(started).toHaveLength(2)
  started[1]!()
  expect(started).toHaveLength(2)
  expect(await Promise.all(answers)).toEqual(['interrupted', 'interrupted'])
  // One that is no longer wanted is not lost.
  ask()
  vi.advanceTimersByTime(60_000)
  client.close()
  started[2]!()
  expect(started).toHaveLength(3)
  vi.useRealTimers()
})
