import { expect, test, vi } from 'vitest'
import { TaskClient } from './task-client.ts'

const started = vi.hoisted(() => [] as (() => void)[])
const talk = vi.hoisted(() => ({ say: (_: unknown) => {}, hear: (_: unknown) => {} }))
vi.mock('./own-process.ts', () => ({
  startOwnProcess(_: string, say: typeof talk.say, onEnd: () => void) {
    started.push(onEnd)
    talk.say = say
    return { send: (message: unknown) => talk.hear(message), close() {}, kill() {} }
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

test('a process learns that its question could not be answered', async () => {
  const client = new TaskClient<{ watch: () => null }>('test', 'interrupted')
  client.onQuestion = () => Promise.reject(new Error('The disk is full.'))
  void client.run('watch', undefined)
  const answer = new Promise(done => (talk.hear = done))
  talk.say({ asked: 3, question: 'Do you trust it?' })
  expect(await answer).toMatchObject({ answered: 3, error: 'The disk is full.' })
})
