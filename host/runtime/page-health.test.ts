import { afterEach, expect, test, vi } from 'vitest'
import type { BrowserSession } from './browser/browser-pipe.ts'
import { PageHealth } from './page-health.ts'

afterEach(() => vi.useRealTimers())

test('a page that answers late is kept, one that never answers is ended', async () => {
  vi.useFakeTimers()
  let answerMs = 25_000
  const posted: string[] = []
  const session = {
    on: () => {},
    post: (method: string) => posted.push(method),
    send: () => new Promise<void>(done => answerMs < Infinity && setTimeout(done, answerMs)),
  }
  const stop = new PageHealth(session as unknown as BrowserSession, () => false).watch()
  await vi.advanceTimersByTimeAsync(300_000)
  expect(posted).toEqual([])
  answerMs = Infinity
  await vi.advanceTimersByTimeAsync(70_000)
  expect(posted).toEqual(['Page.crash'])
  stop()
})
