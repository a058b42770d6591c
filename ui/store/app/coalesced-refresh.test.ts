/*
 * Checks that refreshes requested during a load are merged, and that a state reset drops a running
 * load and repeats it later. A load stays open until the test answers it, so the test decides what
 * happens in between.
 */
import { expect, test, vi } from 'vitest'
import { createCoalescedRefresh } from './coalesced-refresh.ts'
import { resetAppState } from './state-reset.ts'
import { state } from './state.ts'

function create() {
  const waiting: ((value: number) => void)[] = []
  const load = vi.fn<() => Promise<number>>(() => new Promise(resolve => waiting.push(resolve)))
  const applied: number[] = []
  const refresher = createCoalescedRefresh({
    load,
    apply: value => void applied.push(value),
    fail: () => {},
    // Records -1, so that the order of clearing and applying is visible in `applied`.
    clear: () => void applied.push(-1),
  })
  return { ...refresher, load, applied, answer: (value: number) => waiting.shift()!(value) }
}
const settle = () => new Promise(resolve => setTimeout(resolve))

test('requests during a load cause one further load, and wait for it', async () => {
  const { answer, applied, load, refresh } = create()
  // The first call starts load 1 at once. The other two only mark the list as due again, so
  // together they cause load 2.
  const all = [refresh(), refresh(), refresh()]
  answer(1)
  await settle()
  expect(load).toHaveBeenCalledTimes(2)
  answer(2)
  await Promise.all(all)
  expect(applied).toEqual([1, 2])
})

test('a result from before a reset is dropped, and loaded again afterwards', async () => {
  const { answer, applied, load, refresh } = create()
  // Never refreshed, so a reset must not make it load.
  const unused = create()
  state.ready = true
  await settle()
  void refresh()
  resetAppState()
  answer(1)
  await settle()
  expect(applied).toEqual([-1])
  state.ready = true
  await settle()
  expect(load).toHaveBeenCalledTimes(2)
  answer(2)
  await settle()
  expect(applied).toEqual([-1, 2])
  expect(unused.load).not.toHaveBeenCalled()
})
