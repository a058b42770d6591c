import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { sortBranchesCurrentFirst } from '@/model/git/branch-rows.ts'
import { useKeptBranchPlaces } from './useKeptBranchPlaces.ts'

test('branches stand where they came into sight, and one that was cut off comes to the top with its checkout', async () => {
  vi.useFakeTimers()
  const scope = effectScope()
  const isInSight = ref(true)
  const rankOf = scope.run(() => useKeptBranchPlaces({ isInSight: () => isInSight.value, limit: () => 2 }))!
  const order = (current: string) =>
    sortBranchesCurrentFirst(
      ['old', 'main', 'sale'].map((name, day) => ({
        name,
        current: name === current,
        updatedAt: `2026-01-0${day + 1}`,
      })),
      (branch, rank) => rankOf(`shop:${branch.name}`, rank, branch.current),
    ).map(({ name }) => name)

  expect(order('sale')).toEqual(['sale', 'main', 'old'])
  expect(order('main')).toEqual(['main', 'sale', 'old'])
  await vi.advanceTimersByTimeAsync(1000)
  expect(order('main')).toEqual(['main', 'sale', 'old'])
  expect(order('sale')).toEqual(['main', 'sale', 'old'])
  expect(order('old')).toEqual(['old', 'main', 'sale'])
  expect(order('main')).toEqual(['old', 'main', 'sale'])
  isInSight.value = false
  await nextTick()
  expect(order('sale')).toEqual(['sale', 'main', 'old'])
  scope.stop()
  vi.useRealTimers()
})
