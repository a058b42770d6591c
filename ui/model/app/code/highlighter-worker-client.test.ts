/*
 * Tests the worker client without a real worker. A fake records what the client posts, and the
 * test plays the worker's part by sending events back through `tell`. The cases cover the matching
 * of replies to requests, failed requests, and the switch to the fallback.
 */
import { expect, test, vi } from 'vitest'
import { createHighlighterWorkerClient, type HighlightRequest } from './highlighter-worker-client.ts'

/**
 * Keeps one listener per event type, which suffices because the client adds just one for each.
 */
class FakeWorker {
  readonly requests: HighlightRequest[] = []
  private readonly listeners: Record<string, (event: unknown) => void> = {}
  addEventListener = (type: string, listener: unknown) => {
    this.listeners[type] = listener as (event: unknown) => void
  }
  postMessage = (request: HighlightRequest) => this.requests.push(request)
  terminate = vi.fn<() => void>()
  tell = (type: string, data?: unknown) => this.listeners[type]!({ data })
}

/**
 * The fallback marks its results with "slow", so that a test can tell who answered. A `spawn` that
 * throws simulates a page without workers.
 */
function open(spawn?: () => never) {
  const worker = new FakeWorker()
  const starts = vi.fn<() => FakeWorker>(() => worker)
  const fallback = (text: string) => Promise.resolve([`slow ${text}`])
  const { highlight } = createHighlighterWorkerClient({ spawn: spawn ?? (starts as never), fallback })
  return { worker, starts, highlight }
}

test('replies in a different order reach the right requests', async () => {
  const { worker, highlight } = open()
  const answers = [highlight('a', 'ts'), highlight('b', 'ts')]
  // Answering in reverse order would swap the results if the client relied on order instead of
  // ids.
  for (const { id, text } of worker.requests.toReversed()) worker.tell('message', { id, lines: [text] })
  expect(await Promise.all(answers)).toEqual([['a'], ['b']])
})

test('a failed request rejects instead of returning text without colours', async () => {
  const { worker, highlight } = open()
  const answer = highlight('a', 'ts')
  worker.tell('message', { id: worker.requests[0]!.id, lines: null, isFailed: true })
  await expect(answer).rejects.toThrow('Could not highlight ts.')
})

test('if the worker fails or cannot start, all requests use the fallback', async () => {
  const { worker, starts, highlight } = open()
  const answers = [highlight('a', 'ts'), highlight('b', 'ts')]
  worker.tell('error')
  // The first two requests were waiting when the worker failed; the third comes later and must not
  // start a new worker.
  expect(await Promise.all([...answers, highlight('c', 'ts')])).toEqual([['slow a'], ['slow b'], ['slow c']])
  expect(starts).toHaveBeenCalledOnce()

  const broken = open(() => {
    throw new Error('No workers here.')
  })
  expect(await broken.highlight('d', 'ts')).toEqual(['slow d'])
})
