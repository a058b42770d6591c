import { expect, test, vi } from 'vitest'
import { createFewAtOnce } from './few-at-once.ts'

test('the newest call runs first; a failed or slow call frees its slot', async () => {
  vi.useFakeTimers()
  const fewAtOnce = createFewAtOnce(2)
  const begun: string[] = []
  const ends = new Map<string, (error?: Error) => void>()
  const ask = (name: string) =>
    fewAtOnce(
      () =>
        new Promise<void>((done, fail) => {
          begun.push(name)
          ends.set(name, error => (error ? fail(error) : done()))
        }),
    )
  const asked = ['slow', 'second', 'search 1', 'search 2', 'person'].map(ask)
  expect(begun).toEqual(['slow', 'second'])
  ends.get('second')!(new Error('failed'))
  await expect(asked[1]).rejects.toThrow('failed')
  expect(begun.slice(2)).toEqual(['person'])
  ends.get('person')!()
  await asked[4]
  expect(begun.slice(3)).toEqual(['search 2'])
  await vi.advanceTimersByTimeAsync(1000)
  expect(begun.slice(4)).toEqual(['search 1'])
  for (const end of ends.values()) end()
  await Promise.allSettled(asked)
  const next = ['a', 'b', 'c'].map(ask)
  expect(begun.slice(5)).toEqual(['a', 'b'])
  for (const name of ['a', 'b']) ends.get(name)!()
  await expect.poll(() => begun.at(-1)).toBe('c')
  ends.get('c')!()
  await Promise.all(next)
  vi.useRealTimers()
})
