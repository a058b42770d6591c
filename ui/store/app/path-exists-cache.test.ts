/*
 * Follows the cache of existing paths through one timeline with a fake clock: shared requests,
 * expiry of missing paths, a failing backend and forgetting. `asked` records the paths of each
 * request that is answered, so its length shows what came from the cache.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { FakeBackend } from './fake-adapter.ts'

afterEach(() => void vi.useRealTimers())

test('each unknown path is checked once, and a missing one again after a while', async () => {
  vi.useFakeTimers()
  const backend = new FakeBackend()
  let files = ['a.ts']
  const asked: string[][] = []
  backend.answers.check_paths_exist = ({ paths }: { paths: string[] }) => {
    asked.push(paths)
    return paths.filter(path => files.includes(path))
  }
  await backend.openPage()
  const { cachedPathExists, checkPathsExist, forgetMissingPaths } = await import('./path-exists-cache.ts')
  // Holds the reply back, so that both checks overlap.
  const release = backend.hold('check_paths_exist')
  const checks = [checkPathsExist('/p', ['a.ts', 'b.ts', 'a.ts']), checkPathsExist('/p', ['b.ts'])]
  release()
  // The first call is already checking "b.ts", so the second one waits for its request.
  await checks[1]
  expect(cachedPathExists('/p', 'b.ts')).toBe(false)
  await checks[0]
  expect(asked).toEqual([['a.ts', 'b.ts']])
  // "c.ts" was never asked about, so it is unknown rather than missing.
  expect(['a.ts', 'b.ts', 'c.ts'].map(path => cachedPathExists('/p', path))).toEqual([true, false, null])

  files = ['a.ts', 'b.ts']
  // After 10 seconds the answer for "b.ts" is still within its 15 seconds. The next step makes it
  // 16, and only "b.ts" is asked about again.
  vi.advanceTimersByTime(10_000)
  await checkPathsExist('/p', ['a.ts', 'b.ts'])
  expect(asked).toHaveLength(1)
  vi.advanceTimersByTime(6000)
  await checkPathsExist('/p', ['a.ts', 'b.ts'])
  expect(asked[1]).toEqual(['b.ts'])
  expect(cachedPathExists('/p', 'b.ts')).toBe(true)

  backend.answers.check_paths_exist = () => {
    throw new Error('no')
  }
  await checkPathsExist('/p', ['d.ts'])
  expect(cachedPathExists('/p', 'd.ts')).toBeNull()
  forgetMissingPaths()
  // Forgetting drops only the missing paths.
  expect(cachedPathExists('/p', 'a.ts')).toBe(true)
})
