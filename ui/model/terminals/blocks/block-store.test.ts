/*
 * Feeds the block store pieces of a made-up shell stream and checks which bytes each command holds
 * afterwards. Offsets are positions in that stream, so a command's `outputStart` and `outputEnd`
 * decide what it receives. `open` loads a snapshot, then the tests route live output, prepend
 * fetched output or apply patches. The last test runs the live filter on the same store.
 */
import type { TerminalBlock } from '@shared/contract/terminals.ts'
import { expect, test } from 'vitest'
import { createTerminalBlockStore } from './block-store.ts'
import { isBlockOutputIncomplete } from './held-block.ts'
import { createLiveBlockFilter, liveBlockClearSequence } from './live-block-filter.ts'

const bytes = (text: string) => new TextEncoder().encode(text)
const text = (chunks: readonly Uint8Array[]) => chunks.map(chunk => new TextDecoder().decode(chunk)).join('')
const shell = { sawMarks: true, atPrompt: false, bracketedPaste: true }
function block(id: string, outputStart: number, outputEnd: number | null = null): TerminalBlock {
  return {
    id,
    status: outputEnd === null ? 'running' : 'done',
    command: id,
    cwd: '/',
    outputStart,
    outputEnd,
    retainedStart: outputStart,
    startedAt: 1,
    endedAt: null,
    exitCode: null,
    lineCount: 1,
  }
}
function open(blocks: TerminalBlock[], maxHeldBytes?: number) {
  const store = createTerminalBlockStore({ maxHeldBytes })
  store.replace({ epoch: 1, revision: 1, blocks, shell })
  const held = (id: string) => store.blocks.find(one => one.id === id)!
  return { store, held }
}

test('output is added to the command that printed it, and prompts to none', () => {
  const { store, held } = open([block('a', 2, 5), block('b', 8)])
  // Bytes 2 to 5 belong to a and those from 8 on to b; the prompts at 0 and 5 fall outside both
  // ranges.
  store.routeBytes(0, bytes('$ aaa$ bbb'))
  expect([text(held('a').bytes), text(held('b').bytes)]).toEqual(['aaa', 'bb'])
  store.routeBytes(0, bytes('$ aaa$ bbb'))
  expect(text(held('b').bytes)).toBe('bb')
})

test('fetched output is put before the held output, but only if it adjoins it', () => {
  const { store, held } = open([block('a', 0)])
  store.routeBytes(6, bytes('end'))
  expect(isBlockOutputIncomplete(held('a'))).toBe(true)
  // The held output starts at 6. This piece ends at 3 and is ignored, while the six bytes of
  // `begin-` reach it exactly.
  store.prependBytes('a', 0, bytes('far'))
  expect(text(held('a').bytes)).toBe('end')
  store.prependBytes('a', 0, bytes('begin-'))
  expect(text(held('a').bytes)).toBe('begin-end')
  expect(isBlockOutputIncomplete(held('a'))).toBe(false)
})

test('output is incomplete after lines of a flood were left out, until they are fetched', () => {
  const { store, held } = open([block('a', 0)])
  store.routeBytes(0, bytes('first\n'))
  // One byte stands for the 100 from 6 to 106. It replaces the held output, so the fetch must
  // cover everything from 0 to 106.
  store.routeBytes(6, bytes('\r'), 100)
  store.routeBytes(106, bytes('last'))
  expect(isBlockOutputIncomplete(held('a'))).toBe(true)
  store.prependBytes('a', 0, bytes('x'.repeat(106)))
  expect(text(held('a').bytes)).toBe(`${'x'.repeat(106)}last`)
})

test('a missing piece of output increases the number of gaps', () => {
  const { store, held } = open([block('a', 0)])
  store.routeBytes(0, bytes('first\n'))
  // Copies the number, because the store changes the block in place.
  const { gaps } = held('a')
  store.routeBytes(6, bytes('next\n'))
  expect(held('a').gaps).toBe(gaps)
  store.routeBytes(100, bytes('last'))
  expect(held('a').gaps).toBeGreaterThan(gaps)
})

test('above the limit, the oldest finished commands lose their output first', () => {
  const { store, held } = open([block('a', 0, 4), block('b', 4, 8), block('c', 8)], 8)
  // Counted from the newest: c has 6 bytes, b would make it 10 and is dropped, then a would make
  // it 10 again.
  store.routeBytes(0, bytes('aaaabbbbcccccc'))
  expect([held('a'), held('b'), held('c')].map(({ bytes: chunks }) => text(chunks))).toEqual([
    '',
    '',
    'cccccc',
  ])
  expect(isBlockOutputIncomplete(held('a'))).toBe(true)
})

test('the terminal widget shows only the running command, and keeps it until its rows are rendered', () => {
  const { store } = open([])
  const filter = createLiveBlockFilter(store)
  // Revisions start at 2, because `open` has loaded 1 and the store ignores patches that aren't
  // newer.
  const print = (offset: number, output: string, upserts: TerminalBlock[], revision: number) => {
    filter.observe(false, () => {
      store.applyPatch({ fromRevision: revision - 1, revision, upserts })
      store.routeBytes(offset, bytes(output))
    })
    return text([filter.filter(bytes(output))])
  }
  filter.observe(true, () => {})
  expect(text([filter.filter(bytes('\x1bc$ '))])).toBe('\x1bc')
  expect(print(2, 'one', [block('a', 2)], 2)).toBe(`${liveBlockClearSequence}one`)
  // The patch ends the command at 8, so of the bytes from 5 to 10 only `two` is its output.
  expect(print(5, 'two$ ', [block('a', 2, 8)], 3)).toBe('two')
  expect(filter.liveBlockId).toBe('a')
  expect(text([filter.release('other')])).toBe('')
  expect(text([filter.release('a')])).toBe(liveBlockClearSequence)
  expect(filter.liveBlockId).toBeNull()
})
