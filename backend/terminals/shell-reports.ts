import type { TerminalsEvents } from '@shared/contract/terminals.ts'
import type { moveRecords } from '@shared/moved-folders.ts'
import { unescapeMarkText } from '@shared/terminals/mark-text.ts'
import { toRealPath } from '@system/places.ts'
import { type ShellMark, ShellMarkReader } from './shell-marks.ts'

const MAX_COMMANDS = 500
const INPUT_MARK = '\x1b]633;B'

export type ShellReport = TerminalsEvents['session:shell-integration']['kind']
interface ShellReportEvents {
  /** Called when the shell begins to report, also after it was silent. */
  begun: () => void
  /** Called when the shell shows a prompt. `folder` is its current folder. */
  prompt: (folder: string) => void
  commandBegun: () => void
  commandEnded: (exitCode: number) => void
  /** Called with every report, in the form in which the page gets it. */
  reported: (kind: ShellReport, value?: string) => void
}

/** Knows what a running shell reports by the marks in its output: whether it waits at its prompt, its folder and its commands. */
export class ShellReports {
  /** True as long as reports arrive. A shell that has just started hasn't printed its first prompt yet. */
  isReporting = false
  /** True if the shell no longer reports its commands, because its hooks were removed. */
  isSilent = false
  isAtPrompt = false
  /** Commands that were run since the shell was started. The latest comes last. */
  readonly commands = new Set<string>()
  private readonly reader: ShellMarkReader
  private marks: ShellMark[] = []
  /**
   * The folder that the last prompt named. Its real path is read only when the shell has just gone there: by the next prompt, its
   * network disk may be lost, and reading would block the backend.
   */
  private told = { folder: '', real: '' }
  /** Output of the current prompt so far. Null when no prompt is being printed. */
  private promptOutput: string | null = null

  constructor(
    markKey: string,
    private readonly events: ShellReportEvents,
  ) {
    this.reader = new ShellMarkReader(markKey, mark => this.takeMark(mark))
  }

  /** Reads the marks in a shell's output. Returns them, and the output without the secret key. */
  read(printed: Buffer): { bytes: Buffer; marks: ShellMark[] } {
    this.marks = []
    const bytes = this.reader.push(printed)
    return { bytes, marks: this.marks }
  }
  private takeMark(mark: ShellMark): void {
    const { letter, rest } = mark
    this.marks.push(mark)
    // The shell's hooks were removed, but some may be left and report only that commands start. Marks of type D or P show that
    // all are back.
    this.isSilent &&= letter !== 'D' && letter !== 'P'
    if (this.isSilent) return
    if (!this.isReporting) this.events.begun()
    this.isReporting = true
    if (letter === 'E' || letter === 'e') {
      const command = unescapeMarkText(rest)
      if (letter === 'E') this.noteCommand(command)
      this.events.reported('command-line', command)
    } else if (letter === 'P') {
      this.isAtPrompt = true
      this.promptOutput = ''
      this.events.reported('prompt-start')
      const folder = unescapeMarkText(/OrvoCwd=([^;]*)/.exec(rest)?.[1] ?? '')
      if (folder && folder !== this.told.folder) this.told = { folder, real: toRealPath(folder) }
      if (folder) this.events.prompt(this.told.real)
    } else if (letter === 'C') {
      this.isAtPrompt = false
      this.promptOutput = null
      this.events.reported('pre-exec')
      this.events.commandBegun()
    } else if (letter === 'D') this.events.commandEnded(Number(rest.split(';')[0]))
  }
  private noteCommand(command: string): void {
    this.commands.delete(command)
    this.commands.add(command)
    if (this.commands.size > MAX_COMMANDS) this.commands.delete(this.commands.values().next().value!)
  }
  /**
   * Watches for the end of the prompt. The mark for it is part of the prompt's text and has no secret key, so `ShellMarkReader`
   * doesn't report it.
   */
  awaitInput(bytes: Buffer): void {
    if (this.promptOutput === null) return
    const printed = this.promptOutput + bytes.toString('latin1')
    const isThere = printed.includes(INPUT_MARK)
    this.promptOutput = isThere ? null : printed.slice(1 - INPUT_MARK.length)
    if (isThere) this.events.reported('command-start')
  }
  noteSilence(): void {
    this.isSilent = true
    this.isReporting = false
  }

  /** Replaces the paths of moved folders. The shell itself reports its old path until it changes its folder. */
  followMoves(move: ReturnType<typeof moveRecords>): void {
    this.told = { ...this.told, real: move(this.told.real) }
  }
}
