import './worker-window.ts'
import { Terminal } from '@xterm/headless'
import type { BlockWorkerAnswer, BlockWorkerRequest } from './block-worker-messages.ts'
import { createBlockRenderer } from './block-renderer.ts'
import { LiveMirror } from './live-mirror.ts'

const answer = (message: BlockWorkerAnswer) => postMessage(message)

const renderer = createBlockRenderer(Terminal, (id, rows) => answer({ kind: 'rendered', id, rows }))
const mirrors = new Map<number, LiveMirror>()

onmessage = ({ data }: MessageEvent<BlockWorkerRequest>) => {
  const { id } = data
  switch (data.kind) {
    case 'render':
      return renderer.render(id, data.cols, data.chunks)
    case 'begin': {
      mirrors.get(id)?.dispose()
      const mirror = new LiveMirror(Terminal, data, news => answer({ kind: 'live', id, ...news }))
      return void mirrors.set(id, mirror)
    }
    case 'write':
      return mirrors.get(id)?.write(data.chunks)
    case 'end':
      return mirrors.get(id)?.end(rows => answer({ kind: 'ended', id, rows }))
    case 'forget':
      mirrors.get(id)?.dispose()
      return void mirrors.delete(id)
  }
}
