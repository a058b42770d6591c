import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { effectScope, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'
import { useSeenChanges, useSeenState } from './useSeenChanges.ts'

test('a file that an agent has only just changed is not committed with those that were seen', () => {
  vi.useFakeTimers()
  const scope = effectScope()
  const changes = shallowRef<GitWorktreeChange[]>([])
  let isOwn = false
  const list = (...paths: string[]) => (changes.value = paths.map(path => ({ path }) as GitWorktreeChange))
  const seenAt = scope.run(() =>
    useSeenChanges(
      () => changes.value,
      () => isOwn,
    ),
  )!
  const seen = () => seenAt(performance.now())
  list('notes.md')
  expect(seen()).toEqual(['notes.md'])
  vi.advanceTimersByTime(100)
  list('main.ts', 'notes.md')
  expect(seen()).toEqual(['notes.md'])
  const pressedAt = performance.now()
  vi.advanceTimersByTime(1000)
  expect(seen()).toEqual(['main.ts', 'notes.md'])
  // The commit had to wait for something else.
  expect(seenAt(pressedAt)).toEqual(['notes.md'])
  isOwn = true
  list('main.ts', 'notes.md', 'own.ts')
  expect(seen()).toEqual(['main.ts', 'notes.md', 'own.ts'])
  isOwn = false
  // Those of another worktree.
  list('cart.ts')
  expect(seen()).toEqual(['cart.ts'])
  scope.stop()
  vi.useRealTimers()
})

test('what the commit button said counts until its new words can have been read, unless the person changed it', () => {
  vi.useFakeTimers()
  const scope = effectScope()
  const [staged, isActing] = [shallowRef(0), shallowRef(false)]
  const seenAt = scope.run(() =>
    useSeenState({
      folder: () => '/shop',
      state: () => !staged.value,
      isOwnChange: () => isActing.value,
    }),
  )!
  const isAll = () => seenAt(performance.now())
  staged.value = 1
  expect(isAll()).toBe(true)
  vi.advanceTimersByTime(1000)
  expect(isAll()).toBe(false)
  staged.value = 0
  expect(isAll()).toBe(false)
  isActing.value = true
  staged.value = 2
  staged.value = 0
  expect(isAll()).toBe(true)
  scope.stop()
  vi.useRealTimers()
})
