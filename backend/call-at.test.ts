import { setImmediate as breathe } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { callAfter } from './call-at.ts'

test('a call after some time awake is not made right after the computer has slept for longer', async () => {
  let isCalled = false
  callAfter(300, () => (isCalled = true))
  // While a process is blocked, its timers become due, as they do on a Mac that sleeps.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 400)
  await breathe()
  await breathe()
  expect(isCalled).toBe(false)
  await expect.poll(() => isCalled).toBe(true)
})
