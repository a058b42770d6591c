/*
 * Passes successive versions of one thread's summary to `holdSummary` and records each run of an
 * effect that reads two of its fields.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { expect, test } from 'vitest'
import { reactive, watchEffect } from 'vue'
import { holdSummary } from './held-sessions.ts'

test('effects that read a summary run only when the fields that they read change', () => {
  const state = reactive({ aiThreadSummaries: {} as Record<string, AiThreadSummary> })
  const hear = (fields: object) =>
    holdSummary(state, {
      threadId: 'one',
      title: 'Cart',
      pending: [],
      ...fields,
    } as unknown as AiThreadSummary)
  hear({ headline: 'I begin' })
  const seen: string[] = []
  watchEffect(
    () => {
      const { pending, title } = state.aiThreadSummaries.one!
      seen.push(`${title} ${pending.length}`)
    },
    { flush: 'sync' },
  )
  // Only `headline` differs. `pending` is a new array but equal in content, so the effect must not
  // run.
  hear({ headline: 'I begin with the prices' })
  hear({ headline: 'May I?', pending: [{ key: 'a' }] })
  // `headline` is absent now, so it must be deleted from the stored summary, as the last check
  // shows.
  hear({ title: 'Prices', pending: [{ key: 'a' }] })
  expect(seen).toEqual(['Cart 0', 'Cart 1', 'Prices 1'])
  expect(state.aiThreadSummaries.one).toEqual({ threadId: 'one', title: 'Prices', pending: [{ key: 'a' }] })
})
