import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type {
  DisplayStatus,
  ScriptRuntimeStatus,
  TerminalHealthState,
  TerminalLink,
  TerminalPaneState,
  TerminalSize,
  TerminalBlock,
} from '@shared/contract/terminals.ts'
import { KnownError, reasonOf } from '@shared/errors.ts'
import type { moveRecords } from '@shared/moved-folders.ts'
import { EMPTY_LINE, readPromptSubmission } from '@shared/terminals/blocks/prompt-submission.ts'
import {
  deriveDisplayStatus,
  deriveHealthState,
  ENDED_WITH_APP,
  LOST_WORK,
} from '@shared/terminals/terminal-status.ts'
import { describeProcess, isStillRunning, type Process } from '@system/processes.ts'
import { endProcesses } from '@system/runs.ts'
import { findBranch } from '../git/branch-of-folder.ts'
import { ownTurn } from '../own-turn.ts'
import type { StoredBlocks } from './blocks/block-tracker.ts'
import { ShellBlocks } from './blocks/shell-blocks.ts'
import type { CommandOrigin, ShellCommandRun } from './blocks/shell-command-run.ts'
import type { OutputRing } from './output-ring.ts'
import { plainOutput } from './plain-output.ts'
import { canTellFront, findShellFolder, hasStartedAnything, isInFront, listJobs } from './process-tree.ts'
import { PseudoTerminal } from './pseudo-terminal.ts'
import { ReadBudget } from './read-budget.ts'
import type { ResolvedCommand, TerminalBinding } from './resolve-command.ts'
import { KEYS_BEFORE_EMPTYING, type PrepareSuccessor } from './shell-integration.ts'
import { type ShellReport, ShellReports } from './shell-reports.ts'
import { TerminalStream } from './terminal-stream.ts'

/** How long to wait before looking for a command in the foreground, so that it has started, or ended, by then. */
const LOOK_MS = 300
/** Length of the output in which a prompt is looked for, in bytes. */
const MAX_PROMPT = 1000
/** Matches the shells of Windows itself. There, Ctrl+U is no key that empties the line. */
const WINDOWS_SHELL = /(?:^|[\\/])(?:cmd|powershell|pwsh)(?:\.exe)?$/i
/** Ctrl+End and Ctrl+Home. Escape would empty the line, too, but together with a following letter it is the key Alt. */
const EMPTY_LINE_ON_WINDOWS = '\x1b[1;5F\x1b[1;5H'

/** Data to restore a terminal after a restart of the backend. Its output is stored in a file. */
export interface StoredSession {
  key: string
  binding: TerminalBinding
  cwd: string
  status: ScriptRuntimeStatus
  exitCode: number | null
  branch?: string
  lastExitSuccess: boolean | null
  epoch: number
  shownSince?: string
  /** True if no command was running in the shell, so that nothing was lost when it ended. */
  isWaiting?: boolean
  /** True if a command was running when Orvo was closed. */
  endedWithApp?: true
  /** Mark of the running script's processes. If the backend is killed, the next one ends them. */
  runMark?: string
  blocks?: StoredBlocks
  /** Links in the output. They are stored, so that the output needn't be searched again. */
  links?: TerminalLink[]
}
/**
 * Why a program ends, or hasn't gone on: a script has ended itself, but not yet all that it has started; it was asked to end; a command is
 * at work while Orvo ends; a command has ended with Orvo, or was lost when the backend was killed. Null if it has no reason to end.
 */
type Ending = 'hasRest' | 'asked' | 'withApp' | 'endedWithApp' | 'lost' | null
/** Messages about a command that was cut off. Its terminal shows them until it is started again. */
const CUT_OFF: Partial<Record<NonNullable<Ending>, string>> = {
  endedWithApp: ENDED_WITH_APP,
  lost: LOST_WORK,
}
export interface SessionEvents {
  output: (session: TerminalSession, offset: number, bytes: Buffer) => void
  /** Called when the terminal's state has changed. `only` is set if nothing but the amount of output is different. */
  changed: (session: TerminalSession, only?: 'output') => void
  /** Called when the program has started or ended, before `changed`. */
  statusChanged: (session: TerminalSession, status: ScriptRuntimeStatus) => void
  exited: (session: TerminalSession) => void
  ended: (session: TerminalSession) => void
  commandExited: (session: TerminalSession, exitCode: number | null) => void
  commandRun: (run: ShellCommandRun) => void
  /** Called when the shell's blocks have changed without new output. */
  blocksChanged: (session: TerminalSession) => void
  shellIntegration: (session: TerminalSession, kind: ShellReport, value?: string) => void
  /** Tells if a view hasn't drawn all output yet that was sent to it. The program waits for that. */
  isDrawing: (session: TerminalSession) => boolean
}

let stateSeq = Date.now()

/** A terminal in which a shell or a script runs, or has run, with its latest output. */
export class TerminalSession {
  readonly key: string
  binding: TerminalBinding
  readonly kind: 'shell' | 'command'
  id: string | null = null
  status: ScriptRuntimeStatus = 'idle'
  exitCode: number | null = null
  /** The git branch that was checked out when the script last ran. */
  private branch: string | undefined
  lastExitSuccess: boolean | null = null
  display: DisplayStatus = 'idle'
  /** Time since which `display` has its current value. */
  shownSince: string | undefined
  health: TerminalHealthState = 'notStarted'
  /** Why the program couldn't be started. */
  private fault: string | null = null
  private ending: Ending = null
  cwd: string
  liveCwd: string
  private readonly stream: TerminalStream

  private pty: PseudoTerminal | null = null
  /** Null for scripts, and for shells that make no marks. */
  private reports: ShellReports | null = null
  private prepareSuccessor: PrepareSuccessor | undefined
  private isWindowsShell = false
  /** Events about output that is being read. They are sent after that output was sent to the views. */
  private pendingEvents: (() => void)[] = []
  private starting: Promise<void> | null = null
  /** Programs that a script has left running on purpose, also those of earlier runs. */
  private readonly left: Process[] = []
  /** Resolves when the programs in `left` have ended. Null unless they were asked to. */
  private endingLeft: Promise<void> | null = null
  private endsLeftAtOnce = false
  /** Gives up a start that still waits for something. */
  private cancelStart = () => {}
  /** True if the person has refused the last start. Each view that opens would ask them again otherwise. */
  isRefused = false
  private lookingForCommand: NodeJS.Timeout | undefined
  /** True if the shell ended with the backend. A new one starts as soon as its pane is shown. */
  private restartsWhenShown = false
  private readonly budget = new ReadBudget(() => this.events.isDrawing(this) || this.ring.isBehind)
  private exit: Promise<void> = Promise.resolve()

  constructor(
    { key, binding, cwd }: Pick<StoredSession, 'key' | 'binding' | 'cwd'>,
    private readonly events: SessionEvents,
  ) {
    this.key = key
    this.binding = binding
    this.kind = binding.kind === 'shell' ? 'shell' : 'command'
    this.cwd = cwd
    this.liveCwd = cwd
    const tell = (block: TerminalBlock, origin: CommandOrigin) =>
      this.pendingEvents.push(() => this.events.commandRun({ ...block, runtimeKey: key, binding, origin }))
    const blocks =
      this.kind === 'command'
        ? null
        : new ShellBlocks({
            changed: () => this.events.blocksChanged(this),
            silent: () => this.noteSilence(),
            begun: tell,
            ended: tell,
          })
    this.stream = new TerminalStream(blocks, (offset, bytes) => this.events.output(this, offset, bytes))
  }

  get epoch(): number {
    return this.stream.epoch
  }
  get ring(): OutputRing {
    return this.stream.ring
  }
  /** The shell's output, divided into blocks by command. Null for scripts. */
  get blocks(): ShellBlocks | null {
    return this.stream.blocks
  }
  get size(): TerminalSize {
    return this.stream.size
  }
  /** Tells if commands were run in this shell. After a restart of the backend, that is known before the new shell has started. */
  get wasUsed(): boolean {
    const hasRun = !!this.reports?.commands.size || this.blocks?.hasRunCommands === true
    return hasRun && (this.running || this.restartsWhenShown)
  }
  get running(): boolean {
    return this.pty !== null
  }
  /** Tells if the program will start as soon as nothing is missing. */
  get isWaiting(): boolean {
    return this.starting !== null && !this.running
  }
  /** Tells if the program was asked to end, but still runs. */
  private get isStopping(): boolean {
    return this.running && this.ending !== null
  }
  /** The agent for which the person signs in at this terminal. Null for every other terminal. */
  get signInAgent(): string | null {
    return (this.binding.kind === 'customScript' && this.binding.purpose?.agentId) || null
  }
  /**
   * Tells if a command is running, also in the background, or is stopped. Processes that the prompt keeps for itself don't count,
   * as far as the shell reports its jobs.
   */
  get isAtWork(): boolean {
    if (!this.pty || this.display === 'running') return this.running
    return this.reportsCommands ? !!this.blocks?.atWork.length : hasStartedAnything(this.pty.pid)
  }
  /** The last line of a program that was asked to end and still runs. Empty for all others. */
  get lastLine(): string {
    return this.isStopping ? this.readLastLine().trim() : ''
  }
  private readLastLine(): string {
    return plainOutput(this.ring.tail(MAX_PROMPT).toString()).split('\n').at(-1)!
  }
  /** Names the programs that scripts have left running on purpose. */
  get leftRunning(): string[] {
    return this.left.filter(isStillRunning).map(describeProcess)
  }
  /** True if the shell has begun to report its commands, and still does. */
  get integrated(): boolean {
    return this.reports?.isReporting === true
  }
  /** True if the shell reports its commands, or is expected to, because it hasn't printed its first prompt yet. */
  private get reportsCommands(): boolean {
    return this.reports !== null && !this.reports.isSilent
  }
  private get isAtPrompt(): boolean {
    return this.reports?.isAtPrompt === true
  }
  /** True if a command was running when the backend ended, and the terminal hasn't been started since. */
  get hasLostWork(): boolean {
    return this.ending === 'lost'
  }
  /** True if a command was running when Orvo began to end. */
  get isEndingWithApp(): boolean {
    return this.ending === 'withApp'
  }
  /** True if the program was told to end, so that it hasn't failed. */
  private get wasStopped(): boolean {
    return this.ending === 'asked' || this.ending === 'withApp'
  }
  /** Message about the terminal's program: why it couldn't be started, or how its last command was cut off. */
  get lastError(): string | null {
    return this.fault ?? this.notice
  }
  private get notice(): string | null {
    return (this.ending && CUT_OFF[this.ending]) ?? null
  }
  get pid(): number | undefined {
    return this.pty?.pid
  }

  settle(): Promise<void> {
    return this.stream.settle()
  }
  readRedrawn(): Promise<Buffer | null> {
    return this.stream.readRedrawn()
  }
  bringBackLines(): void {
    this.stream.bringBackLines()
  }
  flush(): void {
    this.stream.flush()
  }

  /** Starts the program if it doesn't run. Calls at the same time start it only once. */
  start(resolve: (signal: AbortSignal) => Promise<ResolvedCommand>): Promise<void> {
    if (this.pty) return Promise.resolve()
    return (this.starting ??= this.startNow(resolve).finally(() => (this.starting = null)))
  }
  private async startNow(resolve: (signal: AbortSignal) => Promise<ResolvedCommand>): Promise<void> {
    if (this.kind === 'shell') this.health = 'starting'
    this.fault = null
    this.isRefused = false
    const waiting = new AbortController()
    const { signal } = waiting
    this.cancelStart = () => waiting.abort(new KnownError('Stopped before it had started.', 'stopped'))
    // The person may have to answer a question first, or the folder's variables take minutes to load. Meanwhile, a script is shown as
    // running, so that it can be stopped. The page is told only if that takes longer than a moment.
    if (this.kind === 'command') this.display = 'running'
    this.events.changed(this, 'output')
    try {
      const cancelled = once(signal, 'abort').then(() => Promise.reject(signal.reason as Error))
      const resolved = Promise.race([ownTurn().then(() => resolve(signal)), cancelled])
      const { file, args, verbatim, cwd, env, markKey, prepareSuccessor } = await resolved
      if (this.kind === 'shell') this.stream.beginAfterFormer(this.notice)
      // The output of a sign-in is dropped.
      else this.stream.beginNextRun(this.signInAgent === null)
      this.ending = null
      this.restartsWhenShown = false
      this.cwd = this.liveCwd = cwd
      this.branch = (this.kind === 'command' && findBranch(cwd)) || undefined
      this.reports = markKey ? this.followReports(markKey) : null
      let ended = () => {}
      this.exit = new Promise(done => (ended = done))
      const id = randomUUID()
      this.pty = new PseudoTerminal({
        file,
        args,
        verbatim,
        cwd,
        env,
        ...this.size,
        isScript: this.kind !== 'shell',
        onData: bytes => this.take(bytes),
        onRest: () => {
          this.ending ??= 'hasRest'
          this.events.changed(this)
        },
        onExit: (code, left) => {
          this.left.push(...left)
          this.finish(code)
          ended()
        },
      })
      this.prepareSuccessor = prepareSuccessor
      this.isWindowsShell = process.platform === 'win32' && WINDOWS_SHELL.test(file)
      this.blocks?.follow({
        write: data => void this.pty?.write(data),
        isInFront: () => this.pid !== undefined && isInFront(this.pid),
        listJobs: () => (this.pid === undefined ? [] : listJobs(this.pid)),
      })
      this.id = id
      this.exitCode = null
      this.lastExitSuccess = null
      this.setStatus('running')
    } catch (error) {
      this.fault = (error as Error).message
      this.isRefused = !signal.aborted && reasonOf(error) === 'stopped'
      this.setStatus(signal.aborted ? 'stopped' : 'error')
      throw error
    }
  }

  /** Tells the page for what a script waits, if that takes longer than a moment. */
  noteLoading(): void {
    this.health = 'starting'
    this.events.changed(this, 'output')
  }

  /** Shows the reason why the program can't be started. The result of its last run stays. */
  refuse(reason: string | null): void {
    this.fault = reason
    this.events.changed(this)
  }

  private take(printed: Buffer): void {
    const { bytes, marks } = this.reports?.read(printed) ?? { bytes: printed, marks: [] }
    if (!bytes.length) return
    this.lookForCommand()
    this.stream.take(bytes, marks)
    this.reports?.awaitInput(bytes)
    this.emitPendingEvents()
    this.events.changed(this, marks.length ? undefined : 'output')
    if (this.pty) this.budget.spend(this.pty, bytes.length)
  }

  private emitPendingEvents(): void {
    const { pendingEvents } = this
    this.pendingEvents = []
    for (const tell of pendingEvents) tell()
  }
  private followReports(markKey: string): ShellReports {
    return new ShellReports(markKey, {
      begun: () => (this.display = 'idle'),
      prompt: folder => (this.liveCwd = folder),
      commandBegun: () => {
        this.lastExitSuccess = null
        this.display = 'running'
      },
      commandEnded: exitCode => {
        this.exitCode = exitCode
        this.lastExitSuccess = exitCode === 0
        this.display = deriveDisplayStatus('shell', this.status, this.lastExitSuccess, { exitCode })
        this.pendingEvents.push(() => this.events.commandExited(this, exitCode))
      },
      reported: (kind, value) =>
        this.pendingEvents.push(() => this.events.shellIntegration(this, kind, value)),
    })
  }

  /** Replaces the paths of moved folders. */
  followMoves(move: ReturnType<typeof moveRecords>): void {
    const { binding, cwd, liveCwd } = this
    Object.assign(this, move({ binding, cwd, liveCwd }))
    this.reports?.followMoves(move)
  }

  /** Asks the system if a command is running and for the current folder, for a shell that doesn't report them itself. */
  private lookForCommand(): void {
    if (this.kind !== 'shell' || this.integrated || this.lookingForCommand) return
    this.lookingForCommand = setTimeout(() => {
      this.lookingForCommand = undefined
      if (!this.pid || this.integrated) return
      const display = !canTellFront || isInFront(this.pid) ? 'idle' : 'running'
      const folder = findShellFolder(this.pid, this.readLastLine()) ?? this.liveCwd
      if (display === this.display && folder === this.liveCwd) return
      this.display = display
      this.liveCwd = folder
      this.events.changed(this)
    }, LOOK_MS).unref()
  }
  private noteSilence(): void {
    this.reports?.noteSilence()
    this.display = 'idle'
    this.events.changed(this)
  }

  private finish(code: number | null): void {
    if (this.kind === 'command') this.stream.releaseMouse()
    this.flush()
    // A command that ends because its terminal is closed hasn't failed.
    this.blocks?.end(this.wasStopped ? null : code)
    this.emitPendingEvents()
    this.pty = null
    this.exitCode = code
    this.events.exited(this)
    this.lastExitSuccess = this.wasStopped ? null : code === 0
    this.setStatus(this.wasStopped ? 'stopped' : 'exited')
    this.events.ended(this)
  }
  private setStatus(status: ScriptRuntimeStatus): void {
    if (status !== this.status) this.events.statusChanged(this, status)
    this.status = status
    this.health = deriveHealthState(status, 'notStarted')
    const shellResult = this.kind === 'shell' && status !== 'error' ? null : this.lastExitSuccess
    this.display = deriveDisplayStatus(this.kind, status, shellResult, { exitCode: this.exitCode })
    this.events.changed(this)
  }

  /** Called when Orvo is about to end. A program that ends from now on hasn't failed. */
  noteLeaving(): void {
    if (this.isAtWork) this.ending = 'withApp'
    else if (this.running && !this.wasStopped) this.ending = 'asked'
  }
  endWithApp(patienceMs?: number): Promise<void> {
    this.noteLeaving()
    return this.stop(patienceMs)
  }
  /** Ends the program. Resolves when all of its processes have ended. Those that still run after `patienceMs` are killed. */
  async stop(patienceMs?: number): Promise<void> {
    this.cancelStart()
    if (this.starting) await this.starting.catch(() => {})
    if (!this.pty) return
    if (!this.wasStopped) this.ending = 'asked'
    this.events.changed(this)
    const { exit } = this
    await this.pty.stop(patienceMs)
    await exit
  }
  /**
   * Ends the program, and lets it take as long as it needs to save: the person sees that it still runs, and can end it at once. A
   * sign-in has a time limit, because Ctrl+C may not end its program.
   */
  stopPatiently(): Promise<void> {
    return this.stop(this.signInAgent === null ? Infinity : undefined)
  }
  /** Called when the person stops the program. A second call ends it at once. */
  async stopOrEnd(): Promise<void> {
    if (this.running || this.starting) return await (this.isStopping ? this.stop(0) : this.stopPatiently())
    this.endsLeftAtOnce = this.endingLeft !== null
    this.endingLeft ??= endProcesses(
      () => this.left.filter(isStillRunning),
      () => this.endsLeftAtOnce,
    ).finally(() => (this.endingLeft = null))
    await this.endingLeft
    this.events.changed(this)
  }

  /** Tells if the shell waits at its prompt and has run exactly this command before. */
  canRunAgain(command: string): boolean {
    return this.reports?.isAtPrompt === true && this.reports.commands.has(command)
  }
  /** Sends input to the program. `isAnswer` is true if a view answers a query of the program, and nobody has typed. */
  write(typed: string, isAnswer = false): boolean {
    const data = this.isWindowsShell ? typed.replace(EMPTY_LINE, EMPTY_LINE_ON_WINDOWS) : typed
    const line = this.isAtPrompt && !isAnswer ? readPromptSubmission(data) : null
    const successorKeys = (line !== null && this.prepareSuccessor?.(line)) || ''
    const isEmptying = this.prepareSuccessor && this.isAtPrompt && data.startsWith(EMPTY_LINE)
    const before = (isEmptying && KEYS_BEFORE_EMPTYING[this.blocks?.shellName ?? '']) || ''
    const isWritten = this.pty?.write(before + successorKeys + data) ?? false
    if (isWritten && !isAnswer) this.blocks?.noteInput(data)
    if (isWritten && data.includes('\r')) this.lookForCommand()
    return isWritten
  }
  /** Changes the terminal's size. Returns false if it has that size already. */
  resize(cols: number, rows: number): boolean {
    if (this.size.cols === cols && this.size.rows === rows) return false
    this.stream.resize({ cols, rows })
    this.pty?.resize(cols, rows)
    return true
  }
  /**
   * Makes a full-screen program draw everything again. It does so only when its size changes, so the size is changed for a
   * moment.
   */
  redraw(): void {
    // At a prompt nothing has to be drawn again. If the shell did so, it would erase what background jobs have printed.
    if (this.isAtPrompt) return
    const { cols, rows } = this.size
    this.blocks?.noteResize(this.size)
    this.pty?.resize(cols, Math.max(1, rows - 1))
    setTimeout(() => {
      this.blocks?.noteResize(this.size)
      this.pty?.resize(cols, rows)
    }, 50)
  }
  /** Clears the output. The current line stays, or the whole prompt if that has several lines. */
  clear(): void {
    this.stream.clear({
      isRunning: this.running,
      isAtWork: this.display === 'running',
      isAtPrompt: this.isAtPrompt,
    })
    if (this.pty || this.kind === 'shell') return this.events.changed(this)
    // The result of a script is cleared, too, because it means nothing without the output.
    this.exitCode = this.lastExitSuccess = this.fault = this.ending = null
    this.setStatus('idle')
  }

  /**
   * Restores the terminal from its record after a restart. `printedSince` is how many bytes were printed after the record was
   * written.
   */
  restore(stored: StoredSession, output: OutputRing | null, printedSince = 0): void {
    const wasRunning = stored.status === 'running'
    const lost = wasRunning && !stored.isWaiting
    this.restartsWhenShown = stored.status !== 'exited'
    this.exitCode = stored.exitCode
    this.branch = stored.branch
    this.lastExitSuccess = lost && this.kind === 'command' ? false : stored.lastExitSuccess
    this.stream.restore(stored, output, printedSince)
    this.status = lost ? 'error' : wasRunning ? 'idle' : stored.status
    this.health = deriveHealthState(this.status, 'notStarted')
    this.ending = lost ? 'lost' : stored.endedWithApp ? 'endedWithApp' : null
    const { exitCode, kind, lastExitSuccess } = this
    this.display = deriveDisplayStatus(kind, this.status, lastExitSuccess, { exitCode })
    if (!lost) this.shownSince = stored.shownSince
  }
  store(): StoredSession {
    const { key, binding, liveCwd: cwd, exitCode, epoch } = this
    // At the next start, the status 'running' means that work was lost. That isn't so for a program which is being stopped now.
    const isLeaving = this.running && this.wasStopped
    const status = isLeaving ? 'stopped' : this.status
    return {
      key,
      binding,
      cwd,
      status,
      exitCode,
      lastExitSuccess: isLeaving ? null : this.lastExitSuccess,
      ...(this.branch && { branch: this.branch }),
      epoch,
      ...(this.shownSince && { shownSince: this.shownSince }),
      ...(this.reportsCommands && this.display !== 'running' && { isWaiting: true }),
      ...(this.pty?.mark && { runMark: this.pty.mark.value }),
      ...((this.ending === 'withApp' || this.ending === 'endedWithApp') && { endedWithApp: true }),
      ...(this.blocks && { blocks: this.blocks.store() }),
      links: this.stream.links,
    }
  }

  paneState(paneId: string): TerminalPaneState {
    return {
      paneId,
      key: this.key,
      sessionId: this.id,
      accessKind: this.kind,
      status: this.status,
      ...(this.isStopping && { isStopping: true }),
      exitCode: this.exitCode,
      lastExitSuccess: this.lastExitSuccess,
      ...(this.branch && { branch: this.branch }),
      displayStatus: this.display,
      health: { state: this.health, writable: this.running, lastError: this.lastError },
      epoch: this.epoch,
      stateSeq: ++stateSeq,
      cwd: this.cwd,
      liveCwd: this.liveCwd,
      detectedLinks: this.stream.links,
      endOffset: this.ring.endOffset,
      shellIntegration: this.reportsCommands,
      ...(this.blocks?.command && { command: this.blocks.command }),
      hasOutput: this.ring.endOffset > 0,
      hasRunCommands: this.blocks?.hasRunCommands ?? false,
      size: this.size,
    }
  }
}
