/*
 * Checks that the preloaded state is handed out once and is dropped when the backend reports a
 * change. A small event emitter stands in for the backend connection, and its `invoke` returns 1,
 * 2 and so on, so a result also tells which request it came from.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { readFirstState } from './first-state.ts'
import type { Sidecar } from './sidecar.ts'

function follow() {
  const news = new EventEmitter()
  const on = (name: string) => (listener: (...args: unknown[]) => void) => {
    news.on(name, listener)
    return () => news.off(name, listener)
  }
  let asked = 0
  const sidecar = { onEvent: on('event'), onHealth: on('health'), invoke: async () => ++asked }
  const take = readFirstState(sidecar as unknown as Sidecar)
  return { take, tell: (name: string, value: unknown) => news.emit(name, value) }
}

test('the first page gets the preloaded state once, and never an outdated one', async () => {
  const calm = follow()
  calm.tell('health', { status: 'ready' })
  expect(await calm.take()).toBe(1)
  calm.tell('health', { status: 'ready' })
  // Taking the state ended the subscriptions. Otherwise this second `ready` would start another
  // request, and the result would be 2.
  expect(await calm.take()).toBeNull()

  const busy = follow()
  busy.tell('health', { status: 'ready' })
  busy.tell('event', 'settings:changed')
  expect(await busy.take()).toBeNull()
})
