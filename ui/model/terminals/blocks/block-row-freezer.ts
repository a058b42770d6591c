import type { HeldTerminalBlock } from './held-block.ts'
import type { BlockRows } from './packed-rows.ts'

const MAX_ROWS = 50_000

interface Entry {
  /** End of the output when the rows were made from it. Output that belongs to no command may still grow after that. */
  outputEnd: number | null
  /** The rows to draw. While new ones are made, these are the rows of the shorter output. */
  rows: BlockRows | null
  isReady: boolean
  pending: Promise<BlockRows>
}
export interface BlockRowFreezer {
  readonly rowCount: number
  freeze: (block: HeldTerminalBlock, cols: number) => Promise<BlockRows>
  /** Adds rows that were rendered elsewhere. */
  put: (block: HeldTerminalBlock, cols: number, rows: BlockRows) => void
  /** The rows that can be drawn now. */
  peek: (block: HeldTerminalBlock, cols: number) => BlockRows | null
  isFrozen: (block: HeldTerminalBlock, cols: number) => boolean
  /** Marks the visible blocks: their rows are never evicted. */
  hold: (blocks: readonly HeldTerminalBlock[], cols: number) => void
  clear: () => void
}

/** Caches the rows of finished commands by width, and evicts the least recently used ones. */
export function createBlockRowFreezer(
  render: (block: HeldTerminalBlock, cols: number) => Promise<BlockRows>,
  maxRows = MAX_ROWS,
): BlockRowFreezer {
  const entries = new Map<string, Entry>()
  let rowCount = 0
  let held: ReadonlySet<string> = new Set()
  const keyOf = (block: HeldTerminalBlock, cols: number) => `${cols}|${block.id}`

  function remove(key: string): void {
    rowCount -= entries.get(key)?.rows?.length ?? 0
    entries.delete(key)
  }
  function use(key: string, entry: Entry): void {
    entries.delete(key)
    entries.set(key, entry)
  }
  function keep(key: string, entry: Entry, rows: BlockRows): void {
    rowCount += rows.length - (entry.rows?.length ?? 0)
    entry.rows = rows
    entry.isReady = true
    for (const [other, { rows: old }] of entries) {
      if (rowCount <= maxRows) break
      if (old && other !== key && !held.has(other)) remove(other)
    }
  }
  return {
    get rowCount() {
      return rowCount
    },
    freeze(block, cols) {
      if (block.status === 'running') return render(block, cols)
      const key = keyOf(block, cols)
      const known = entries.get(key)
      if (known?.outputEnd === block.outputEnd) {
        use(key, known)
        return known.pending
      }
      const entry: Entry = {
        outputEnd: block.outputEnd,
        rows: known?.rows ?? null,
        isReady: false,
        pending: render(block, cols),
      }
      entries.delete(key)
      entries.set(key, entry)
      entry.pending.then(
        rows => entries.get(key) === entry && keep(key, entry, rows),
        () => entries.get(key) === entry && remove(key),
      )
      return entry.pending
    },
    put(block, cols, rows) {
      const key = keyOf(block, cols)
      remove(key)
      const entry: Entry = {
        outputEnd: block.outputEnd,
        rows: null,
        isReady: false,
        pending: Promise.resolve(rows),
      }
      entries.set(key, entry)
      keep(key, entry, rows)
    },
    peek: (block, cols) => entries.get(keyOf(block, cols))?.rows ?? null,
    isFrozen(block, cols) {
      const entry = entries.get(keyOf(block, cols))
      return entry?.outputEnd === block.outputEnd && entry.isReady
    },
    hold: (blocks, cols) => void (held = new Set(blocks.map(block => keyOf(block, cols)))),
    clear() {
      entries.clear()
      rowCount = 0
    },
  }
}

export interface BackgroundFreezer {
  /** Renders visible blocks at once. */
  freezeVisible: (blocks: readonly HeldTerminalBlock[], cols: number) => void
  /** Renders the other blocks in the background, the newest first. */
  schedule: (blocks: readonly HeldTerminalBlock[], cols: number) => void
  dispose: () => void
}
/** Limits of one batch in blocks and bytes. Rendering each block separately would cost more than it saves. */
const BATCH = 64
const BATCH_BYTES = 512 * 1024

export function createBackgroundFreezer(
  freezer: BlockRowFreezer,
  {
    rowCountOf,
    idsInSight,
    onFrozen,
    onError,
    rest,
  }: {
    /** Number of rows that the list reserves for the block. */
    rowCountOf: (block: HeldTerminalBlock) => number
    idsInSight: () => ReadonlySet<string>
    onFrozen: () => void
    onError: (error: unknown) => void
    /** Resolves after the page has drawn a frame. */
    rest: () => Promise<void>
  },
): BackgroundFreezer {
  let queue: HeldTerminalBlock[] = []
  let width = 0
  let isWorking = false
  const tried = new Set<string>()

  const freeze = (block: HeldTerminalBlock) => freezer.freeze(block, width).then(() => {}, onError)
  function takeNext(): HeldTerminalBlock[] {
    const batch: HeldTerminalBlock[] = []
    let size = 0
    // Stops when the cache is full, because more rows would only evict others.
    while (queue.length && batch.length < BATCH && size < BATCH_BYTES && freezer.rowCount < MAX_ROWS) {
      const block = queue.pop()!
      const key = `${width}|${block.id}|${block.outputEnd}`
      if (tried.has(key) || freezer.isFrozen(block, width)) continue
      tried.add(key)
      batch.push(block)
      size += (block.outputEnd ?? 0) - block.outputStart
    }
    return batch
  }
  async function work(): Promise<void> {
    if (isWorking) return
    isWorking = true
    await rest()
    for (let batch = takeNext(); batch.length; batch = takeNext()) {
      const counts = batch.map(rowCountOf)
      await Promise.all(batch.map(freeze))
      const seen = idsInSight()
      // The list is laid out again only if a block is visible or needs a different height than reserved.
      if (batch.some((block, index) => seen.has(block.id) || rowCountOf(block) !== counts[index])) onFrozen()
      await rest()
    }
    isWorking = false
  }
  return {
    freezeVisible(blocks, cols) {
      width = cols
      freezer.hold(blocks, cols)
      for (const block of blocks)
        if (block.status !== 'running' && !freezer.isFrozen(block, cols)) void freeze(block).then(onFrozen)
    },
    schedule(blocks, cols) {
      width = cols
      queue = blocks.filter(({ status }) => status !== 'running')
      void work()
    },
    dispose: () => void (queue = []),
  }
}
