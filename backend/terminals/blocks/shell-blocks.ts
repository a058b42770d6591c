import type { BlockStreamPatch, BlockStreamSnapshot, TerminalBlock } from '@shared/contract/terminals.ts'
import { EMPTY_LINE, readPromptSubmission, TELL_LINE } from '@shared/terminals/blocks/prompt-submission.ts'
import type { OutputRing } from '../output-ring.ts'
import { isRunning } from '@system/processes.ts'
import { survivesTerminal } from '@system/runs.ts'
import type { ShellMark } from '../shell-marks.ts'
import { BlockTracker, type StoredBlocks } from './block-tracker.ts'
import { LongOutput } from './long-output.ts'
import type { CommandOrigin } from './shell-command-run.ts'

/** How long a shell may be idle without printing the marks of a prompt. Waiting this long gives them time to arrive. */
const SILENT_MS = 500
/**
 * fish doesn't report that it waits for the rest of a line. If no command has started after this time, the line counts as
 * unfinished.
 */
const UNFINISHED_MS = 1000
const CTRL_C = '\x03'

interface ShellBlocksOptions {
  begun: (block: TerminalBlock, origin: CommandOrigin) => void
  ended: (block: TerminalBlock, origin: CommandOrigin) => void
  /** Called when blocks have changed without new output. The change is otherwise sent to the views along with output. */
  changed: () => void
  /** Called when the shell is back at its prompt but prints no marks, because its hooks, or the shell itself, were replaced. */
  silent: () => void
}
interface RunningShell {
  isInFront: () => boolean
  /** Lists the processes of its background jobs. */
  listJobs: () => number[]
  write: (data: string) => void
}

export class ShellBlocks {
  private readonly tracker: BlockTracker
  private readonly output = new LongOutput()
  private shell: RunningShell | null = null
  private listening: NodeJS.Timeout | undefined
  /** Offset up to which the output was cleared from the terminal, with its blocks. */
  clearedUpTo = 0

  constructor(private readonly options: ShellBlocksOptions) {
    this.tracker = new BlockTracker({
      begun: options.begun,
      ended: options.ended,
      // fish 4 draws no new prompt after Ctrl+C, so it is asked for its line to know when that is empty.
      unfinished: () => this.shell?.write(this.tracker.keepsLines ? EMPTY_LINE + TELL_LINE : CTRL_C),
      askLine: () => this.shell?.write(TELL_LINE),
      cleared: at => (this.clearedUpTo = at),
    })
  }

  get shellName(): string {
    return this.tracker.shellName
  }
  /** The running command, and those that still run in the background or are stopped. */
  get atWork(): string[] {
    const { hasUntoldJobs, jobs, list } = this.tracker
    // The shell tells its jobs only with its next prompt, for which it may need a second.
    const isNew = (job: number) => jobs.every(({ pid }) => pid !== job)
    const begun = hasUntoldJobs && this.shell?.listJobs().some(isNew) ? list.lastCommand : null
    const left = [list.running, ...jobs.filter(({ pid }) => isRunning(pid)), begun]
    return [...new Set(left.flatMap(one => one?.command || []))]
  }
  /** Background commands that continue when the terminal is closed, as with `nohup`. */
  get lasting(): string[] {
    return this.tracker.jobs.filter(({ pid }) => survivesTerminal(pid)).map(({ command }) => command)
  }
  get isRunning(): boolean {
    return this.tracker.list.running !== null
  }
  /** The command in front. */
  get command(): string | undefined {
    return this.tracker.list.running?.command
  }
  get hasRunCommands(): boolean {
    return this.tracker.list.lastCommand !== null
  }

  follow(shell: RunningShell): void {
    this.shell = shell
  }
  take(bytes: Buffer, marks: readonly ShellMark[]): void {
    this.output.push(bytes)
    this.tracker.take(bytes, marks)
    if (!this.tracker.seemsReady) {
      clearTimeout(this.listening)
      this.listening = undefined
    } else this.listening ??= setTimeout(() => this.shell?.isInFront() && this.options.silent(), SILENT_MS)
  }
  noteInput(data: string): void {
    const line = readPromptSubmission(data)
    if (line === null) return this.tracker.noteTyping(data)
    this.tracker.submit(line)
    // Tells the views at once that the line has arrived, because the composer sends the next line only after that.
    this.options.changed()
    if (this.tracker.keepsLines) this.awaitStart(line)
  }
  private awaitStart(line: string): void {
    setTimeout(() => {
      if (this.tracker.hasAnswered) this.tracker.cancelUnfinished(line)
      else this.awaitStart(line)
    }, UNFINISHED_MS)
  }
  noteResize(size: { cols: number; rows: number }): void {
    this.tracker.noteResize(size)
  }
  end(exitCode: number | null): void {
    this.shell = null
    clearTimeout(this.listening)
    this.tracker.finish(exitCode)
    this.options.changed()
  }

  /** True if a command's output is so long that only the ring still knows its beginning. */
  hasLostStart(ring: OutputRing): boolean {
    return this.tracker.list.spans(this.output.start, ring.start)
  }
  /** Continues with a new stream of output. It begins with `kept`, which was at the offset `from` of the old one. */
  move(from: number, kept: Buffer, keepsAll = false): void {
    this.output.begin(0)
    if (kept.length) this.output.push(kept)
    this.tracker.move(from, kept.length, keepsAll)
    this.clearedUpTo = Math.max(0, this.clearedUpTo - from)
  }
  /** Removes all blocks, except for that of a running command. */
  clear(): void {
    this.tracker.clear()
  }

  forgetCommands(): void {
    this.tracker.list.forgetCommands()
    this.options.changed()
  }
  listUnkeptLines(): { from: number; to: number }[] {
    return this.tracker.list.listUnkeptLines()
  }

  snapshot(epoch: number): BlockStreamSnapshot {
    return this.tracker.list.snapshot(epoch, this.output.start)
  }
  patchSince(revision: number): BlockStreamPatch | null {
    return this.tracker.list.patchSince(revision, this.output.start)
  }
  /** Returns the output of a command before `endOffset`. If that is longer than `maxBytes`, returns only the end. */
  read(
    ring: OutputRing,
    {
      blockId,
      endOffset,
      maxBytes = Infinity,
    }: { blockId: string; endOffset: number | null; maxBytes?: number },
  ): { startOffset: number; bytes: Buffer } {
    const block = this.tracker.list.find(blockId)
    const end = Math.min(endOffset ?? Infinity, block?.outputEnd ?? Infinity, ring.endOffset)
    const from = Math.max(block?.outputStart ?? end, end - maxBytes)
    // Output from before a restart is only in the ring, the terminal's latest output.
    const stored = from < this.output.start ? ring.read(from, end - from) : null
    const bytes = stored ?? this.output.read(from, end)
    return { startOffset: end - bytes.length, bytes }
  }

  store(): StoredBlocks {
    return this.tracker.store()
  }
  restore(stored: StoredBlocks | undefined, ring: OutputRing, printedSince: number): void {
    this.output.begin(ring.endOffset)
    const { endOffset, ...rest } = stored ?? { blocks: [], endOffset: 0 }
    // Output that was printed after the blocks were last stored belongs to the command that was running then.
    this.tracker.restore({ ...rest, endOffset: endOffset + printedSince }, ring.endOffset)
  }
}
