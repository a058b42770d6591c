import { expect, test, vi } from 'vitest'
import { TaskClient } from './task-client.ts'

const started = vi.hoisted(() => [] as (() => void)[])
vi.mock('./own-process.ts', () => ({
  startOwnProcess(_: string, __: unknown, onEnd: () => void) {
    started.push(onEnd)
    return { send() {}, close() {}, kill() {} }
  },
}))

test('a lost process is replaced to restore its state, unless it ends right after each start', async () => {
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
  // If the process was closed on purpose, it isn't started again.
  ask()
  vi.advanceTimersByTime(60_000)
  client.close()
  started[2]!()
  expect(started).toHaveLength(3)
  vi.useRealTimers()
})
