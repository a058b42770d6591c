import type { BlockWorkerAnswer, BlockWorkerRequest, DrawnSize, LiveScreen } from './block-worker-messages.ts'
import { joinBytes } from './live-block-filter.ts'
import { BlockRows, type PackedRows } from './packed-rows.ts'

export interface LiveNews {
  rows: PackedRows
  isErased: boolean
  page: PackedRows
  screen: LiveScreen
}
/** A terminal in a worker that follows a running command. */
export interface LiveBlockTerminal {
  write: (chunks: Uint8Array[], drawn?: DrawnSize) => void
  /** Resolves with the rows that were still on the screen, after everything written was parsed. */
  end: () => Promise<PackedRows>
  dispose: () => void
}

/** Two workers exist, so that finished and running commands don't wait for each other. */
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

interface Job {
  bytes: Uint8Array
  drawn: DrawnSize
  done: (rows: BlockRows) => void
}
/** Render requests collected in this tick, by terminal width in columns. Each group is sent as one message. */
let waiting = new Map<number, Job[]>()

function sendWaiting(): void {
  const batches = waiting
  waiting = new Map()
  for (const [cols, jobs] of batches) {
    const id = ended.open(answer => {
      ended.close(id)
      if (answer.kind !== 'rendered') return
      const { rows, ends } = answer
      for (const [index, { done }] of jobs.entries()) {
        const first = ends[index - 1] ?? 0
        done(new BlockRows([rows], first, ends[index]! - first))
      }
    })
    let end = 0
    const ends = jobs.map(({ bytes }) => (end += bytes.length))
    const sizes = jobs.map(({ drawn }) => drawn)
    ended.send({ kind: 'render', id, cols, bytes: joinBytes(jobs.map(({ bytes }) => bytes)), ends, sizes })
  }
}
/** Renders output to rows of a given width. `drawn` is the size of the terminal in which it was printed. */
export function renderBlockRows(
  chunks: Uint8Array[],
  cols: number,
  drawn: DrawnSize = {},
): Promise<BlockRows> {
  return new Promise(done => {
    if (!waiting.size) queueMicrotask(sendWaiting)
    const jobs = waiting.get(cols) ?? []
    waiting.set(cols, jobs)
    jobs.push({ bytes: joinBytes(chunks), drawn: { cols: drawn.cols, rows: drawn.rows }, done })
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
    write: (chunks, drawn) => running.send({ kind: 'write', id, chunks, ...(drawn && { drawn }) }),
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
