/*
 * Tests the queue of one folder with six commands, one of which fails, and then checks that the
 * queue recovers and is left empty.
 */
import { expect, test } from 'vitest'
import { doInTurn, hasOrders } from './orders-in-turn.ts'

test("a commit takes the files staged before it, and doesn't run if staging one failed", async () => {
  const done: string[] = []
  const work = (name: string, result = true) =>
    async function () {
      await new Promise(resolve => setTimeout(resolve, 5))
      // Recorded before the throw, so `done` lists all work that was started, even if it failed.
      done.push(name)
      if (!result) throw new Error('No tests.')
      return result
    }
  const commit = (name: string, result?: boolean) =>
    doInTurn('/shop', work(name, result), { needsAllBefore: true })
  // Nothing is awaited between these calls, so all six are queued before the first finishes.
  const orders = [
    doInTurn('/shop', work('stage cart')),
    commit('commit cart'),
    doInTurn('/shop', work('stage price')),
    commit('refused', false),
    doInTurn('/shop', work('stage rug')),
    commit('commit rug'),
  ]
  expect(hasOrders('/shop')).toBe(true)
  expect(await Promise.allSettled(orders)).toMatchObject([
    ...[true, true, true].map(value => ({ value })),
    { reason: { message: 'No tests.' } },
    { value: true },
    { reason: { message: 'What you asked for just before was not done. No tests.' } },
  ])
  // "stage rug" ran despite the earlier failure, but "commit rug" never started.
  expect(done).toEqual(['stage cart', 'commit cart', 'stage price', 'refused', 'stage rug'])
  // The failure was reported, so it doesn't block the next commit.
  expect(await commit('commit both')).toBe(true)
  expect(hasOrders('/shop')).toBe(false)
})
