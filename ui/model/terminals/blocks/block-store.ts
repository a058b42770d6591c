import type {
  BlockStreamPatch,
  BlockStreamSnapshot,
  ShellState,
  TerminalBlock,
} from '@shared/contract/terminals.ts'
import type { HeldTerminalBlock } from './held-block.ts'

const MAX_HELD_BYTES = 8 * 1024 * 1024
/** Limit for the output of a running command. It is lower, because the rows made from that output are kept in memory as well. */
const MAX_LIVE_BYTES = 4 * 1024 * 1024
const NO_SHELL: ShellState = { sawMarks: false, atPrompt: false, bracketedPaste: false }

export interface TerminalBlockStore {
  readonly blocks: readonly HeldTerminalBlock[]
  readonly epoch: number | null
  readonly shell: ShellState
  readonly revision: number
  /** Increases when a block is added, removed or changed, but not with its output. */
  readonly listRevision: number
  replace: (snapshot: BlockStreamSnapshot) => void
  /** Removes all commands. Called for a shell that doesn't mark its commands. */
  reset: (epoch: number) => void
  /** Makes the next snapshot replace all blocks, even in the same epoch. */
  forget: () => void
  applyPatch: (patch: BlockStreamPatch) => void
  /**
   * Adds output at `offset` of the stream. If lines were left out, `covered` is the length of the piece that `bytes` stands for.
   */
  routeBytes: (offset: number, bytes: Uint8Array, covered?: number) => void
  /** Adds fetched output before the held output of a block. */
  prependBytes: (blockId: string, offset: number, bytes: Uint8Array) => void
}

function isChanged(held: HeldTerminalBlock, block: TerminalBlock): boolean {
  return (Object.keys(block) as (keyof TerminalBlock)[]).some(key => held[key] !== block[key])
}

/** The commands of one shell, with as much of their output as the limits allow. */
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
  /** Drops bytes after the command's end. The end is reported after the output that follows it. */
  function cutEnd(block: HeldTerminalBlock, end: number): void {
    while (block.bytes.length > Number(block.hasStandIn) && block.bytesEnd > end) {
      const last = block.bytes.pop()!
      const start = block.bytesEnd - last.length
      if (start < end) block.bytes.push(last.slice(0, end - start))
      block.bytesEnd = Math.max(start, end)
    }
    // Readers of the output have read too much and must start over.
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
    // There is a gap: a view that was hidden for long receives only the end of the output that it missed.
    if (start > bytesEnd) block.gaps++
    if (!holds || start > bytesEnd) empty(block, start)
    // Copy the bytes: a subarray would keep the transport's whole buffer in memory.
    block.bytes.push(bytes.slice(block.bytesEnd - start))
    block.bytesEnd = stop
    if (block.status === 'running') shorten(block)
    block.revision++
    return true
  }
  /** Drops the beginning of a running command's output. It is fetched again when needed. */
  function shorten(block: HeldTerminalBlock): void {
    while (block.bytesEnd - block.bytesStart > MAX_LIVE_BYTES && block.bytes.length > 1) {
      const dropped = block.bytes.shift()!
      if (!block.hasStandIn) block.bytesStart += dropped.length
      block.hasStandIn = false
      block.firstChunk++
    }
  }
  /** Replaces the held output by bytes that stand for lines that were left out of a flood. */
  function skip(block: HeldTerminalBlock, bytes: Uint8Array, end: number): void {
    empty(block, end)
    block.gaps++
    block.hasStandIn = true
    block.bytes.push(bytes.slice())
    block.revision++
  }

  /** Drops the output of the oldest finished commands until the limit is met. */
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
        // Lines are only left out within the output of a single command.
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
      // The held output has changed since the request, so the fetched piece no longer adjoins it.
      if (offset >= block.bytesStart || stop < block.bytesStart) return
      // The fetched lines replace the bytes that stood for them.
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
