/*
 * Builds minimal turns whose only difference is a file path, once in a tool call's location and
 * once in the file changes, and expects equal keys for equal paths and different keys for
 * different ones.
 */
import type { AiTurn } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { turnRenderKey } from './turn-render-key.ts'

test('a turn is rendered again after the folder of its files was renamed', () => {
  const call = (path: string) => ({ kind: 'tool', call: { id: 'c', name: 'Read', locations: [{ path }] } })
  const reading = (path: string) => turnRenderKey({ items: [call(path)] } as unknown as AiTurn)
  const changing = (path: string) =>
    turnRenderKey({ items: [], fileChanges: { fileList: [{ path }] } } as unknown as AiTurn)
  for (const keyOf of [reading, changing]) {
    expect(keyOf('/store/cart.ts')).toBe(keyOf('/store/cart.ts'))
    expect(keyOf('/store/cart.ts')).not.toBe(keyOf('/shop/cart.ts'))
  }
})
