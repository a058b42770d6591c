/*
 * Checks how the store is put together from areas, using small handmade areas in place of the real
 * ones. The first test covers the joining of operations and the placeholder that stands in for the
 * store before it is filled. The second runs a whole start whose stages write their names into one
 * shared list, so the list shows the order in which they ran.
 */
import { expect, test, vi } from 'vitest'
import { FakeBackend } from './app/fake-adapter.ts'
import type { StoreArea } from './app/store-area.ts'
import { joinOperations } from './join-areas.ts'
import { lateStore } from './late-store.ts'
import type { Velmora } from './store-slices.ts'

test('areas can’t share an operation name, and the store can’t be read while it is being built', () => {
  const one = { operations: { open: () => 1 } }
  expect(() => joinOperations([one, { operations: { open: () => 2 } }])).toThrow('"open"')
  const { store, fill } = lateStore<Velmora>()
  expect(() => store.init).toThrow('being built')
  fill({ init: 'started' } as unknown as Velmora)
  expect(store.init).toBe('started')
})

test('the start runs its stages in order, also if a load fails, and late areas load afterwards', async () => {
  await new FakeBackend().openPage()
  const { createAppState } = await import('./app/state.ts')
  const { createStart } = await import('./store-startup.ts')
  const order: string[] = []
  const note = (name: string) => () => void order.push(name)
  const fail = () => Promise.reject(new Error('no'))
  const followed = vi.fn()
  // The failing loads come first in their stages, so the names after them appear only if a
  // rejection doesn't stop the rest of the stage.
  const areas: StoreArea[] = [
    {
      operations: {},
      loads: { refresh: [note('refresh')], load: [fail, note('load')] },
      followProject: fail,
    },
    { operations: {}, loads: { declare: [fail, note('declare')] }, followProject: followed },
  ]
  const refreshFromBackend = async () => (order.push('app data'), true)
  const start = createStart(createAppState(), areas, { refreshFromBackend })
  await start.init()
  expect(order).toEqual(['declare', 'app data', 'load', 'refresh'])
  await start.followProject({ kind: 'added', projectId: 'shop' })
  expect(followed).toHaveBeenCalledWith({ kind: 'added', projectId: 'shop' })

  // The noting functions hold this very array, so it is emptied rather than replaced.
  order.length = 0
  await start.addLateArea({
    operations: {},
    loads: { refresh: [note('late refresh')], declare: [note('late')] },
  })
  expect(order).toEqual(['late', 'late refresh'])
})
