import type { BlockWorkerAnswer, BlockWorkerRequest, LiveScreen } from './block-worker-messages.ts'
import { BlockRows, type PackedRows } from './packed-rows.ts'

export interface LiveNews {
  rows: PackedRows
  isErased: boolean
  screen: LiveScreen
}
/** Follows a running command, apart from the page. */
export interface LiveBlockTerminal {
  write: (chunks: Uint8Array[]) => void
  /** All that was still on its screen, once everything written has been taken in. */
  end: () => Promise<PackedRows>
  dispose: () => void
}

/** One for what has ended and one for what runs, so that neither waits for the other. */
function createWorkerClient() {
  let worker: Worker | null = null
  let lastId = 0
  const handlers = new Map<number, (answer: BlockWorkerAnswer) => void>()

  function start(): Worker {
    const started = new Worker(new URL('./block-worker.ts', import.meta.url), { type: 'module' })
    started.onmessage = ({ data }: MessageEvent<BlockWorkerAnswer>) => handlers.get(data.id)?.(data)
    return started
  }
  return {
    open(handler: (answer: BlockWorkerAnswer) => void): number {
      handlers.set(++lastId, handler)
      return lastId
    },
    send: (request: BlockWorkerRequest) => (worker ??= start()).postMessage(request),
    close: (id: number) => void handlers.delete(id),
  }
}
const ended = createWorkerClient()
const running = createWorkerClient()

/** The rows that an output makes in a terminal of some width. */
export function renderBlockRows(chunks: Uint8Array[], cols: number): Promise<BlockRows> {
  return new Promise(resolve => {
    const id = ended.open(answer => {
      ended.close(id)
      if (answer.kind === 'rendered') resolve(new BlockRows([answer.rows]))
    })
    ended.send({ kind: 'render', id, cols, chunks })
  })
}

export function createLiveBlockTerminal(
  size: { cols: number; rows: number },
  onNews: (news: LiveNews) => void,
): LiveBlockTerminal {
  let finish: ((rows: PackedRows) => void) | null = null
  const id = running.open(answer => {
    if (answer.kind === 'live') onNews(answer)
    else if (answer.kind === 'ended') finish?.(answer.rows)
  })
  running.send({ kind: 'begin', id, ...size })
  return {
    write: chunks => running.send({ kind: 'write', id, chunks }),
    end: () =>
      new Promise(resolve => {
        finish = resolve
        running.send({ kind: 'end', id })
      }),
    dispose() {
      running.close(id)
      running.send({ kind: 'forget', id })
    },
  }
}
