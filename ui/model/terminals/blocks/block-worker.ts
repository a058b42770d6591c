/*
 * Parses terminal output away from the page and answers by message. A render request is cut into
 * blocks, and `batches` holds its count until that many pages have arrived in `made`. A running
 * command has a mirror under its id instead, which sends news from `begin` on and stays in
 * `mirrors` after `end`, until `forget`.
 */
import './worker-window.ts'
import { Terminal } from '@xterm/headless'
import type { BlockWorkerAnswer, BlockWorkerRequest } from './block-worker-messages.ts'
import { createBlockRenderer } from './block-renderer.ts'
import { LiveMirror } from './live-mirror.ts'
import { joinPages, type PackedRows } from './packed-rows.ts'

const answer = (message: BlockWorkerAnswer) => postMessage(message)

/**
 * Running requests with their number of blocks. All blocks of a request are sent in one message, because each message is slow.
 */
const batches: { id: number; count: number }[] = []
let made: PackedRows[] = []
/**
 * Pages are matched to requests by order alone, so the renderer must finish blocks in the order it
 * got them.
 */
const renderer = createBlockRenderer(Terminal, (_, page) => {
  made.push(page)
  if (made.length < batches[0]!.count) return
  const { id } = batches.shift()!
  let end = 0
  // Blocks with 3, 0 and 2 rows give the ends 3, 3 and 5.
  const ends = made.map(({ ends: rows }) => (end += rows.length))
  const rows = joinPages(made)
  made = []
  answer({ kind: 'rendered', id, rows, ends })
})
const mirrors = new Map<number, LiveMirror>()

onmessage = ({ data }: MessageEvent<BlockWorkerRequest>) => {
  const { id } = data
  switch (data.kind) {
    case 'render':
      batches.push({ id, count: data.ends.length })
      for (const [index, end] of data.ends.entries())
        renderer.render(
          index,
          data.cols,
          data.bytes.subarray(data.ends[index - 1] ?? 0, end),
          data.sizes[index],
        )
      return
    case 'begin': {
      mirrors.get(id)?.dispose()
      const mirror = new LiveMirror(Terminal, data, news => answer({ kind: 'live', id, ...news }))
      return void mirrors.set(id, mirror)
    }
    case 'write':
      return mirrors.get(id)?.write(data.chunks, data.drawn)
    case 'end':
      return mirrors.get(id)?.end(rows => answer({ kind: 'ended', id, rows }))
    case 'forget':
      mirrors.get(id)?.dispose()
      return void mirrors.delete(id)
  }
}
