/*
 * Checks that overlapping texts share one toast, and that a secret is masked and left out of the
 * state. The mocked toast queue is a map by id, so an updated toast replaces its earlier form.
 */
import { expect, test, vi } from 'vitest'
import type { Toast } from '@/platform/toast-queue.ts'
import { keepText } from './kept-texts.ts'

const shown = new Map<string | number, Toast>()
// Vitest moves this call above the imports, so `shown` may only be used inside `add`, which runs
// later.
vi.mock('@/platform/toast-queue.ts', () => ({
  useToastQueue: () => ({ add: (toast: Toast) => shown.set(toast.id, toast) }),
}))

test('overlapping texts are offered once, in full, and stored until they are dismissed', () => {
  const state = { keptTexts: [] as string[] }
  keepText(state, 'tell Kim a')
  keepText(state, 'and tell Kim about the islands')
  keepText(state, 'about the islands')
  keepText(state, 'hunter2', { isSecret: true })
  const offers = [...shown.values()]
  expect(offers.map(({ description }) => description)).toEqual(['and tell Kim about the islands', '•••••••'])
  expect(state.keptTexts).toEqual(['and tell Kim about the islands'])
  offers[0]!['onUpdate:open']!(false)
  expect(state.keptTexts).toEqual([])
})
