import type { AiSessionHistoryEntry } from '@shared/ai/thread-summary.ts'
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { sortThreadEntries } from '@/model/explorer/ai-tree.ts'
import { useSteadyThreads } from './useSteadyThreads.ts'

test('threads that change keep their places until the pointer has left them', () => {
  const times = shallowRef<Record<string, string>>({ a: '3', b: '2', c: '1' })
  const list = () =>
    Object.entries(times.value).map(([id, updatedAt]) => ({ id, updatedAt }) as AiSessionHistoryEntry)
  const { groups, handlers } = useSteadyThreads(() => [{ project: null, entries: sortThreadEntries(list()) }])
  const shown = () => groups.value[0]!.entries.map(({ id, updatedAt }) => id + updatedAt).join(' ')

  handlers.pointerenter()
  expect(shown()).toBe('a3 b2 c1')
  times.value = { a: '3', b: '2', c: '4', d: '5' }
  expect(shown()).toBe('d5 a3 b2 c4')
  times.value = { a: '6', b: '2', c: '4', d: '5' }
  expect(shown()).toBe('d5 a6 b2 c4')
  handlers.pointerleave()
  expect(shown()).toBe('a6 d5 c4 b2')
})
