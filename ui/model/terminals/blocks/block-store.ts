import type {
  BlockStreamPatch,
  BlockStreamSnapshot,
  ShellState,
  TerminalBlock,
} from '@shared/contract/terminals.ts'
import type { HeldTerminalBlock } from './held-block.ts'

const MAX_HELD_BYTES = 8 * 1024 * 1024
/** Of a running command: the rows that it makes are held beside it. */
const MAX_LIVE_BYTES = 4 * 1024 * 1024
const NO_SHELL: ShellState = { sawMarks: false, atPrompt: false, bracketedPaste: false }

export interface TerminalBlockStore {
  readonly blocks: readonly HeldTerminalBlock[]
  readonly epoch: number | null
  readonly shell: ShellState
  /** Rises with each change. */
  readonly revision: number
  /** Rises only when a block comes, goes or changes, not with what it prints. */
  readonly listRevision: number
  replace: (snapshot: BlockStreamSnapshot) => void
  /** For a stream that tells nothing of commands. */
  reset: (epoch: number) => void
  /** The next snapshot begins from nothing, also within the same epoch. */
  forget: () => void
  applyPatch: (patch: BlockStreamPatch) => void
  /** Output from `offset` on; `covered` is how much of the stream it stands for. */
  routeBytes: (offset: number, bytes: Uint8Array, covered?: number) => void
  /** Output that was fetched, to stand before what a block holds. */
  prependBytes: (blockId: string, offset: number, bytes: Uint8Array) => void
}

function isChanged(held: HeldTerminalBlock, block: TerminalBlock): boolean {
  return (Object.keys(block) as (keyof TerminalBlock)[]).some(key => held[key] !== block[key])
}

/** The commands of one shell as the page knows them, with as much of their output as there is room for. */
export function createTerminalBlockStore({
  maxHeldBytes = MAX_HELD_BYTES,
}: { maxHeldBytes?: number } = {}): TerminalBlockStore {
  let blocks: HeldTerminalBlock[] = []
  let byId = new Map<string, HeldTerminalBlock>()
  let epoch: number | null = null
  let isForgotten = false
  let applied = -1
  let shell = NO_SHELL
  let revision = 0
  let listRevision = 0

  function upsert(block: TerminalBlock): HeldTerminalBlock {
    const held = byId.get(block.id)
    if (held) {
      if (isChanged(held, block)) Object.assign(held, block, { revision: held.revision + 1 })
      if (held.outputEnd !== null && held.bytesEnd > held.outputEnd) cutEnd(held, held.outputEnd)
      return held
    }
    const { outputStart: bytesStart } = block
    const none = { bytes: [], bytesStart, bytesEnd: bytesStart, hasStandIn: false }
    const fresh = { ...block, ...none, firstChunk: 0, gaps: 0, prepended: 0, revision: 0 }
    byId.set(block.id, fresh)
    return fresh
  }
  /** Only now is it known that what came last was none of the command's. */
  function cutEnd(block: HeldTerminalBlock, end: number): void {
    while (block.bytes.length > Number(block.hasStandIn) && block.bytesEnd > end) {
      const last = block.bytes.pop()!
      const start = block.bytesEnd - last.length
      if (start < end) block.bytes.push(last.slice(0, end - start))
      block.bytesEnd = Math.max(start, end)
    }
    // Whoever has read along has read too much.
    block.gaps++
  }
  function empty(block: HeldTerminalBlock, offset: number): void {
    block.firstChunk += block.bytes.length
    block.bytes = []
    block.bytesStart = block.bytesEnd = offset
    block.hasStandIn = false
  }
  function append(block: HeldTerminalBlock, start: number, bytes: Uint8Array): boolean {
    const stop = start + bytes.length
    const { bytesStart, bytesEnd } = block
    const holds = bytesEnd > bytesStart || block.hasStandIn
    if (holds && stop <= bytesEnd) return false
    // A view that was hidden for long is only given the end of what it has missed.
    if (start > bytesEnd) block.gaps++
    if (!holds || start > bytesEnd) empty(block, start)
    // The transport's own buffer would keep more than this piece.
    block.bytes.push(bytes.slice(block.bytesEnd - start))
    block.bytesEnd = stop
    if (block.status === 'running') shorten(block)
    block.revision++
    return true
  }
  /** Of a running command, the beginning is read again when it is needed. */
  function shorten(block: HeldTerminalBlock): void {
    while (block.bytesEnd - block.bytesStart > MAX_LIVE_BYTES && block.bytes.length > 1) {
      const dropped = block.bytes.shift()!
      if (!block.hasStandIn) block.bytesStart += dropped.length
      block.hasStandIn = false
      block.firstChunk++
    }
  }
  /** Lines were left out that would only have run through the terminal: it goes on with what stands for them. */
  function skip(block: HeldTerminalBlock, bytes: Uint8Array, end: number): void {
    empty(block, end)
    block.gaps++
    block.hasStandIn = true
    block.bytes.push(bytes.slice())
    block.revision++
  }

  /** The newest output stays, and what runs. */
  function evict(): void {
    let total = 0
    for (const block of blocks.toReversed()) {
      const size = block.bytesEnd - block.bytesStart
      total += size
      if (total <= maxHeldBytes || block.status === 'running' || !size) continue
      total -= size
      empty(block, block.bytesEnd)
    }
  }

  return {
    get blocks() {
      return blocks
    },
    get epoch() {
      return epoch
    },
    get shell() {
      return shell
    },
    get revision() {
      return revision
    },
    get listRevision() {
      return listRevision
    },
    replace(snapshot) {
      if (isForgotten || snapshot.epoch !== epoch) byId = new Map()
      isForgotten = false
      epoch = snapshot.epoch
      const listed = new Set(snapshot.blocks.map(({ id }) => id))
      for (const id of byId.keys()) if (!listed.has(id)) byId.delete(id)
      blocks = snapshot.blocks.map(upsert)
      applied = snapshot.revision
      shell = snapshot.shell
      revision++
      listRevision++
    },
    reset(next) {
      blocks = []
      byId = new Map()
      epoch = next
      applied = -1
      shell = NO_SHELL
      revision++
      listRevision++
    },
    forget() {
      isForgotten = true
    },
    applyPatch(patch) {
      if (patch.revision <= applied) return
      applied = patch.revision
      for (const id of patch.removed ?? []) byId.delete(id)
      if (patch.removed?.length) blocks = blocks.filter(({ id }) => byId.has(id))
      for (const block of patch.upserts ?? []) {
        const isNew = !byId.has(block.id)
        const held = upsert(block)
        if (isNew) blocks.push(held)
      }
      shell = patch.shell ?? shell
      revision++
      if (patch.removed || patch.upserts) listRevision++
    },
    routeBytes(offset, bytes, covered = bytes.length) {
      const end = offset + covered
      let hasChanged = false
      for (let index = blocks.length - 1; index >= 0; index--) {
        const block = blocks[index]!
        const { outputStart, outputEnd } = block
        if (outputEnd !== null && outputEnd <= offset) break
        const start = Math.max(offset, outputStart)
        const stop = Math.min(end, outputEnd ?? end)
        if (start >= stop) continue
        // Only inside of one output is anything left out.
        if (covered !== bytes.length) skip(block, bytes, stop)
        else if (!append(block, start, bytes.subarray(start - offset, stop - offset))) continue
        hasChanged = true
      }
      if (!hasChanged) return
      revision++
      evict()
    },
    prependBytes(blockId, offset, bytes) {
      const block = byId.get(blockId)
      if (!block || !bytes.length) return
      const stop = offset + bytes.length
      // What no longer joins came too late.
      if (offset >= block.bytesStart || stop < block.bytesStart) return
      // What stood for lines that were left out gives way to them.
      if (block.hasStandIn) {
        block.bytes.shift()
        block.firstChunk++
        block.hasStandIn = false
      }
      block.bytes.unshift(bytes.slice(0, block.bytesStart - offset))
      block.firstChunk--
      block.bytesStart = offset
      block.prepended++
      block.revision++
      revision++
    },
  }
}
