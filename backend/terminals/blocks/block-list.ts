import { randomUUID } from 'node:crypto'
import type {
  BlockStreamPatch,
  BlockStreamSnapshot,
  ShellState,
  TerminalBlock,
} from '@shared/contract/terminals.ts'
import { mayBeKept } from '@shared/terminals/kept-commands.ts'
import type { CommandOrigin } from './shell-command-run.ts'

const MAX_BLOCKS = 2000
const MAX_STORED = 500

export interface TrackedBlock extends TerminalBlock {
  changedAt: number
  origin: CommandOrigin
}
type NewBlock = Pick<
  TrackedBlock,
  'status' | 'command' | 'cwd' | 'outputStart' | 'outputEnd' | 'startedAt' | 'rows' | 'cols' | 'origin'
>

function describe({ changedAt: _, origin: __, ...block }: TrackedBlock, keptFrom: number): TerminalBlock {
  return { ...block, retainedStart: Math.max(block.outputStart, keptFrom) }
}

const isCommandKept = ({ command, isForgotten }: TerminalBlock) => !isForgotten && mayBeKept(command)

/** The blocks of a shell, and the shell's state. Knows what has changed since a revision, so that views get only that. */
export class BlockList {
  private blocks: TrackedBlock[] = []
  private removed: { id: string; at: number }[] = []
  private revision = 0
  private shellChangedAt = 0
  shell: Readonly<ShellState> = { sawMarks: false, atPrompt: false, bracketedPaste: false, unfinished: null }

  get length(): number {
    return this.blocks.length
  }
  get last(): TrackedBlock | undefined {
    return this.blocks.at(-1)
  }
  get running(): TrackedBlock | null {
    return this.last?.status === 'running' ? this.last : null
  }
  get lastCommand(): TerminalBlock | null {
    return this.blocks.findLast(({ command }) => command) ?? null
  }
  find(id: string): TerminalBlock | undefined {
    return this.blocks.find(block => block.id === id)
  }
  /** True if there is a command whose output begins before the first offset, and ends after the second one. */
  spans(first: number, second: number): boolean {
    return this.blocks.some(
      ({ outputStart, outputEnd }) => outputStart < first && (outputEnd ?? Infinity) > second,
    )
  }

  add(block: NewBlock): TrackedBlock {
    const { outputStart: retainedStart } = block
    const added = { ...block, id: randomUUID(), retainedStart, endedAt: null, exitCode: null, lineCount: 0 }
    const tracked: TrackedBlock = { ...added, changedAt: 0 }
    this.blocks.push(tracked)
    this.note(tracked)
    if (this.blocks.length > MAX_BLOCKS) this.removeUpTo(this.blocks.length - MAX_BLOCKS)
    return tracked
  }
  /** Notes that a block has changed. */
  note(block: TrackedBlock): void {
    block.changedAt = ++this.revision
  }
  remove(gone: ReadonlySet<TrackedBlock>): void {
    if (!gone.size) return
    const at = ++this.revision
    this.blocks = this.blocks.filter(block => !gone.has(block))
    this.removed = [...this.removed, ...Array.from(gone, ({ id }) => ({ id, at }))].slice(-MAX_BLOCKS)
  }
  removeUpTo(count: number): void {
    this.remove(new Set(this.blocks.slice(0, count)))
  }
  changeShell(change: Partial<ShellState>): void {
    const next = { ...this.shell, ...change }
    const isSame = (Object.keys(change) as (keyof ShellState)[]).every(key => next[key] === this.shell[key])
    if (isSame) return
    this.shell = next
    this.shellChangedAt = ++this.revision
  }

  snapshot(epoch: number, keptFrom: number): BlockStreamSnapshot {
    return {
      epoch,
      revision: this.revision,
      blocks: this.blocks.map(block => describe(block, keptFrom)),
      shell: this.shell,
    }
  }
  /** Returns what has changed since a revision. Null if nothing has. */
  patchSince(fromRevision: number, keptFrom: number): BlockStreamPatch | null {
    const { revision } = this
    if (revision <= fromRevision) return null
    const upserts = this.blocks.filter(({ changedAt }) => changedAt > fromRevision)
    const removed = this.removed.filter(({ at }) => at > fromRevision)
    return {
      fromRevision,
      revision,
      ...(removed.length && { removed: removed.map(({ id }) => id) }),
      ...(upserts.length && { upserts: upserts.map(block => describe(block, keptFrom)) }),
      ...(this.shellChangedAt > fromRevision && { shell: this.shell }),
    }
  }

  /**
   * Adapts the blocks when the output's stream is replaced. The new stream begins with `length` bytes of the old one, starting at
   * the old offset `from`. Blocks of earlier output are removed, or stay without it if `keepsAll` is set.
   */
  move(from: number, length: number, keepsAll = false): void {
    const isKept = ({ outputStart, outputEnd }: TrackedBlock) =>
      outputEnd === null || (outputStart >= from && outputStart < from + length) || outputEnd > from
    if (!keepsAll) this.remove(new Set(this.blocks.filter(block => !isKept(block))))
    for (const block of this.blocks) {
      block.outputStart = Math.max(0, block.outputStart - from)
      if (block.outputEnd !== null) block.outputEnd = Math.max(0, Math.min(length, block.outputEnd - from))
      this.note(block)
    }
  }
  /** Forgets all commands so far. They are still shown, but neither recalled nor stored. */
  forgetCommands(): void {
    for (const block of this.blocks) {
      block.isForgotten = true
      this.note(block)
    }
  }
  /** Returns the blocks in the form in which they are stored. Old ones are left out, because a restart wouldn't show them anyway. */
  store(): TerminalBlock[] {
    return this.blocks.slice(-MAX_STORED).flatMap(block => {
      const { isForgotten: _, ...stored } = describe(block, 0)
      if (isCommandKept(block)) return stored
      // Without its command, an empty block would show nothing.
      return block.lineCount || block === this.running ? { ...stored, command: '' } : []
    })
  }
  /** Lists where in the output the prompts with commands are that aren't stored. */
  listUnkeptLines(): { from: number; to: number }[] {
    return this.blocks.flatMap((block, index) =>
      block.command && !isCommandKept(block)
        ? { from: this.blocks[index - 1]?.outputEnd ?? 0, to: block.outputStart }
        : [],
    )
  }
  /** Takes stored blocks. A command that was running then has ended at the offset `endOffset`. */
  restore(stored: readonly TerminalBlock[], endOffset: number): void {
    this.blocks = stored.map(block => ({ ...block, changedAt: 0, origin: 'other' }))
    const { running } = this
    if (running) Object.assign(running, { status: 'interrupted', outputEnd: endOffset })
    // Assumes that the new shell makes marks, because the previous one did.
    if (this.blocks.length) this.changeShell({ sawMarks: true })
  }
}
