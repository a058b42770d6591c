/*
 * Tests both ends of the talk between the backend and a helper process, without starting one. For
 * the client, a fake process stores its end callback in `started`, and `talk` carries messages
 * each way. For the serving side, standard input, output and exit are replaced by spies.
 */
import { expect, test, vi } from 'vitest'
import { serveTasks, TaskClient } from './task-client.ts'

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
  // 60,000 ms is above the 5,000 ms limit, so `onLost` asks again and a second process starts at
  // once. That one ends after 0 ms, so no third follows.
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
  // `run` has already sent its request by now, so the next message heard is the answer.
  const answer = new Promise(done => (talk.hear = done))
  talk.say({ asked: 3, question: 'Do you trust it?' })
  expect(await answer).toMatchObject({ answered: 3, error: 'The disk is full.' })
})

test('a process ends with the backend also while a question of it is open', async () => {
  const heard = new Map<unknown, (data?: Buffer) => void>()
  vi.spyOn(process.stdin, 'on').mockImplementation((name, take) => {
    heard.set(name, take)
    return process.stdin
  })
  const write = vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  const ended = new Promise(done => vi.spyOn(process, 'exit').mockImplementation(done as never))
  let work: Promise<unknown> | undefined
  serveTasks(
    (_, ask) => ({ commit: () => (work = ask('Do you trust it?')) }),
    async () => {
      // Waits for the task that has asked. The end of input has to reject the open question first,
      // or this would wait forever and the exit would never come.
      await work?.catch(() => {})
    },
  )
  // The request is handled before this call returns, so the question can be expected right after
  // it.
  heard.get('data')!(Buffer.from('{"id":1,"name":"commit"}\n'))
  expect(write).toHaveBeenCalledWith(expect.stringContaining('Do you trust it?'))
  heard.get('end')!()
  expect(await ended).toBe(0)
  vi.restoreAllMocks()
})
