/*
 * Checks which entries the row cache evicts, using a renderer that returns the block itself, so
 * that a block's `length` counts as its rows.
 */
import { expect, test } from 'vitest'
import { createBlockRowFreezer } from './block-row-freezer.ts'
import type { HeldTerminalBlock } from './held-block.ts'
import type { BlockRows } from './packed-rows.ts'

const blockOf = (id: string, length: number) =>
  ({ id, length, status: 'done', outputEnd: length }) as unknown as HeldTerminalBlock

test('visible blocks stay in the cache, even if they exceed the limit, and hidden ones are evicted first', async () => {
  const freezer = createBlockRowFreezer(async block => block as unknown as BlockRows, 100)
  const [old, long, short, next] = [
    blockOf('old', 20),
    blockOf('long', 150),
    blockOf('short', 1),
    blockOf('next', 1),
  ]
  for (const block of [old, long]) await freezer.freeze(block, 80)
  // `old` is already gone: 20 + 150 exceeds 100, and the entry just added is spared. Without this
  // hold, `long` would be evicted when `short` arrives; with it, the cache stays at 152 rows.
  freezer.hold([long, short, next], 80)
  for (const block of [short, next]) await freezer.freeze(block, 80)
  expect([old, long, short, next].map(block => freezer.isFrozen(block, 80))).toEqual([
    false,
    true,
    true,
    true,
  ])
})
