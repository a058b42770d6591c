import { spawnSync, type StdioOptions } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { closeSync, constants, openSync, readSync, writeSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { IPty } from '@lydell/node-pty'
import {
  describeProcess,
  isRunning,
  isStillRunning,
  listDescendants,
  listProcesses,
  type Process,
  readProcess,
} from '@system/processes.ts'
import {
  askToEnd,
  beginTerminalRun,
  createRunMark,
  endProcesses,
  endsItsPrograms,
  ignoresInterrupt,
  interruptProcesses,
  isOfOtherUser,
  listHeld,
  listRun,
  outlivesScript,
  type RunMark,
  sendSignal,
  waitToLook,
} from '@system/runs.ts'
import { nameInShells } from '@system/places.ts'
import { hasStartedAnything } from './process-tree.ts'
import { takesSingleKeys } from './windows-console.ts'

export interface PseudoTerminalOptions {
  file: string
  args: string[]
  /** True if the arguments are already quoted for Windows. */
  verbatim?: true
  cwd: string
  env: Record<string, string>
  cols: number
  rows: number
  /** False for a shell in which the person types. It decides itself what ends with it, as in any terminal. */
  isScript?: boolean
  onData: (bytes: Buffer) => void
  /** Called when a script itself has ended, and programs that it has started take longer. */
  onRest?: () => void
  /** Called when the program has ended, after all its output was passed to `onData`. `left` lists what a script has left running. */
  onExit: (code: number | null, left: readonly Process[]) => void
}

const MAX_QUEUED = 8 * 1024 * 1024
const RETRY_MS = 10
/**
 * After this many failed attempts to write the end mark without any output in between, something else blocks the terminal, such
 * as Ctrl+S.
 */
const MAX_SILENT_TRIES = 30
/** Limit for all attempts to write the end mark. A background program that prints without end may never leave room for it. */
const MAX_TRIES = 200
/** How long a program may take to save. */
const SAVE_MS = 3000
/** How long a program may take that doesn't end by Ctrl+C, such as an editor, when the time to save is over. */
const LAST_MS = 2000
/** Most programs end in this time, so nothing is said about them. */
const QUICK_MS = 700
const CTRL_C = '\x03'
/** Matches a report about the mouse in its oldest form: three characters for button, column and row, each of which is one byte. */
const MOUSE_REPORT = /(\x1b\[M[\x20-\xff]{3})/
/** Returns typed text as bytes. As UTF-8, a column beyond 95 would take two, and the program would read the row as a key. */
const encodeInput = (data: string) =>
  Buffer.concat(
    data.split(MOUSE_REPORT).map((part, index) => Buffer.from(part, index % 2 ? 'latin1' : 'utf8')),
  )
const NOTHING = Buffer.alloc(0)

const require = createRequire(import.meta.url)
/**
 * Loads node-pty, which has binaries only for common systems. Loaded late, so that on other systems only terminals fail, and not
 * the whole backend.
 */
function loadPtys(): typeof import('@lydell/node-pty') {
  try {
    return require('@lydell/node-pty') as typeof import('@lydell/node-pty')
  } catch (error) {
    console.error('[terminals]', error)
    throw new Error(`Terminals don't work on this system (${process.platform}, ${process.arch}).`)
  }
}

interface Pty extends IPty {
  readonly ptsName?: string
  readonly fd?: number
  readonly _socket: { readonly destroyed: boolean; destroy: () => void }
  /**
   * Set to true, so that node-pty doesn't close the terminal 200 ms after the program's end. That could lose output that wasn't
   * read yet.
   */
  _emittedClose: boolean
}

/** Runs a program in a pseudo-terminal. Makes sure that all of its output is passed on, including the last line. */
export class PseudoTerminal {
  readonly pid: number
  /** Marks all processes of a script, so that they are found again if the backend is killed. Null for a shell. */
  readonly mark: RunMark | null
  private readonly pty: Pty
  private readonly queue: Buffer[] = []
  private queued = 0
  private writing = false
  private code: number | null = null
  private ended = false
  private left: readonly Process[] = []
  /**
   * The program's side of the terminal, opened here, too. As long as it is open, the system keeps the last output until it was
   * read.
   */
  private otherEnd: number | null = null
  /**
   * Random text that is written to the terminal after the program's end. When this text arrives here, all output before it has
   * been read.
   */
  private endMark: Buffer | null = null
  /** The last bytes that were read, if they may be the beginning of the end mark. */
  private held = NOTHING
  private silentTries = 0
  private stopping: Promise<void> | undefined
  /** Time up to which a program may save after it was asked to end. */
  private patientUntil = Infinity
  /**
   * Ids of the processes that a typed Ctrl+C or their script has asked to end. They may save now, and a second request would make many
   * give that up.
   */
  private readonly interrupted = new Set<number>()
  /** The programs in the terminal when Ctrl+C was typed last. */
  private beforeInterrupt: readonly Process[] = []
  /**
   * Ids of the processes that were in front when Ctrl+C was typed. Null if more was typed since: a program that has got more input isn't
   * ending, as a database's prompt after a cancelled query, so it has to be asked again.
   */
  private inFrontAtInterrupt: ReadonlySet<number> | null = null

  constructor(private readonly options: PseudoTerminalOptions) {
    const { cols, rows, isScript } = options
    const { file, args, verbatim } = isScript ? beginTerminalRun(options) : options
    this.mark = isScript ? createRunMark('script') : null
    const env = { ...options.env, ...this.mark?.env }
    const cwd = nameInShells(options.cwd)
    // With `encoding: null`, Backspace would delete only a part of "ü" for programs that don't edit their line themselves.
    const named = { name: 'xterm-256color', cols, rows, cwd, env }
    this.pty = loadPtys().spawn(file, verbatim ? args.join(' ') : args, named) as Pty
    this.pid = this.pty.pid
    if (process.platform === 'linux' && this.pty.ptsName) {
      try {
        const { O_RDWR, O_NOCTTY, O_NONBLOCK } = constants
        this.otherEnd = openSync(this.pty.ptsName, O_RDWR | O_NOCTTY | O_NONBLOCK)
        this.pty._emittedClose = true
      } catch {
        // The terminal is closed already, so no more output comes.
      }
    }
    this.pty.onData(data => this.take(Buffer.from(data)))
    this.pty.onExit(({ exitCode, signal }) => {
      this.code = signal ? 128 + signal : exitCode
      void (isScript ? this.endWithScript() : Promise.resolve()).then(() => {
        if (this.otherEnd === null) return this.finish()
        this.endMark = Buffer.from(randomBytes(12).toString('hex'))
        this.sendEndMark(this.endMark, MAX_TRIES)
      })
    })
  }

  private take(bytes: Buffer): void {
    this.silentTries = 0
    if (!this.endMark) return this.options.onData(bytes)
    const all = Buffer.concat([this.held, bytes])
    const at = all.indexOf(this.endMark)
    const end = at < 0 ? Math.max(0, all.length - this.endMark.length + 1) : at
    this.held = all.subarray(end)
    if (end) this.options.onData(all.subarray(0, end))
    if (at >= 0) this.finish()
  }
  private sendEndMark(rest: Buffer, triesLeft: number): void {
    if (this.ended) return
    let written = 0
    try {
      if (rest.length) written = writeSync(this.otherEnd!, rest)
    } catch {
      // The end mark can't be written because the terminal's buffer is full. There is room once more output was read.
    }
    if (++this.silentTries > MAX_SILENT_TRIES || !triesLeft) {
      if (this.held.length) this.options.onData(this.held)
      return this.finish()
    }
    setTimeout(() => this.sendEndMark(rest.subarray(written), triesLeft - 1), RETRY_MS)
  }
  private finish(): void {
    if (this.ended) return
    this.ended = true
    if (this.otherEnd !== null) {
      closeSync(this.otherEnd)
      // The number may be given to another file.
      this.otherEnd = null
      this.pty._socket.destroy()
    }
    // A signal that has reached Orvo at the same time, as at a logout, is handled first.
    setImmediate(() => this.options.onExit(this.code, this.left))
  }

  /**
   * Tells if the terminal's file is closed. Its number may belong to another file by now, into which typed text would get. macOS closes
   * it with the script itself, also while programs of the script still save.
   */
  private get isClosed(): boolean {
    return this.ended || this.pty._socket.destroyed
  }
  /** Writes text to the program. Returns false if the queue is full, because the program hasn't read its input for long. */
  write(data: string): boolean {
    const bytes = encodeInput(data)
    if (this.queued + bytes.length > MAX_QUEUED) return false
    if (data.includes(CTRL_C)) this.noteInterrupt()
    if (!data.endsWith(CTRL_C)) this.inFrontAtInterrupt = null
    this.queue.push(bytes)
    this.queued += bytes.length
    if (!this.writing) this.writeNext()
    return true
  }
  private writeNext(): void {
    this.writing = false
    for (let bytes = this.queue[0]; bytes && !this.isClosed; bytes = this.queue[0])
      try {
        this.shiftQueue(this.writeNow(bytes))
      } catch (error) {
        this.writing = (error as NodeJS.ErrnoException).code === 'EAGAIN'
        // The terminal's buffer is full, so it waits before it tries again.
        if (this.writing) return void setTimeout(() => this.writeNext(), RETRY_MS)
        this.queue.length = this.queued = 0
      }
  }
  /**
   * Writes as much as the terminal takes without waiting, and returns its length. `fs.write` would keep keys back while other files
   * wait for a slow disk.
   */
  private writeNow(bytes: Buffer): number {
    const { fd } = this.pty
    if (fd !== undefined) return writeSync(fd, bytes)
    this.pty.write(bytes.toString())
    return bytes.length
  }
  private shiftQueue(written: number): void {
    this.queued -= written
    const [first] = this.queue
    if (!first) return
    if (written === first.length) this.queue.shift()
    else this.queue[0] = first.subarray(written)
  }

  resize(cols: number, rows: number): void {
    try {
      if (!this.isClosed) this.pty.resize(cols, rows)
    } catch {
      // The program has just ended.
    }
  }

  pause(): void {
    this.pty.pause()
  }
  resume(): void {
    this.pty.resume()
  }

  /**
   * Types Ctrl+C and waits until programs have saved. Then closes the terminal, which ends all that is left in it at once. Used on
   * Windows, which has no signal that asks a program to end.
   */
  private async endOnWindows(): Promise<void> {
    const isLate = this.watchPatience()
    const { isScript, verbatim } = this.options
    // After Ctrl+C, `cmd` asks if it shall end its batch script, and waits for an answer. It has nothing to save, also when another shell
    // has started it for the script.
    const isByCommandInterpreter = !isScript || verbatim
    const isAtWork = () =>
      hasStartedAnything(this.pid, 'cmd') || (!isByCommandInterpreter && isRunning(this.pid))
    if (isAtWork() && !this.inFrontAtInterrupt) this.write(CTRL_C)
    while (isAtWork() && !isLate()) await waitToLook()
    if (!this.ended) this.pty.kill()
    for (const end = performance.now() + SAVE_MS; !this.ended && performance.now() < end;) await waitToLook()
  }

  /** Tells if the terminal is in a mode, by the name that `stty` has for it. Always false on Windows (see `takesSingleKeys`). */
  private hasMode(name: string): boolean {
    const { fd } = this.pty
    if (fd === undefined || this.isClosed) return false
    // Not passed on as input, because Node.js makes such a file blocking, also for Orvo itself. Typed text that a program doesn't read
    // would then stop the whole backend.
    const stdio: StdioOptions = ['ignore', 'pipe', 'ignore', fd]
    const modes = spawnSync('sh', ['-c', 'stty -a <&3'], { stdio, encoding: 'utf8' }).stdout ?? ''
    return modes.split(/[\s;]+/).includes(name)
  }
  /**
   * Notes which programs a typed Ctrl+C reaches: all in front. Of a script, those that don't ignore it may still save when the script itself
   * has ended, unless one of them has taken Ctrl+C for a key.
   */
  private noteInterrupt(): void {
    this.beforeInterrupt = this.listNext()
    const inFront = this.beforeInterrupt.filter(({ front, group }) => front === group)
    this.inFrontAtInterrupt = new Set(inFront.map(({ pid }) => pid))
    if (!this.options.isScript || !this.hasMode('isig')) return
    for (const { pid } of inFront) if (!ignoresInterrupt(pid)) this.interrupted.add(pid)
  }
  /**
   * Tells if the program hasn't read all that was typed. A Ctrl+C at the end hasn't arrived then: the system drops unread text when it
   * does, but holds it back behind some thousand letters.
   */
  private hasUnreadInput(): boolean {
    if (this.queued || this.otherEnd === null) return this.queued > 0
    try {
      return readSync(this.otherEnd, Buffer.alloc(1)) > 0
    } catch {
      return false
    }
  }
  /**
   * Returns the processes that may be saving since Ctrl+C was typed last. None if a program still reads single keys: it has got Ctrl+C
   * as one of them, and waits for the next. One with a menu that ends by this key stops reading keys first.
   */
  private findSaving(): ReadonlySet<number> {
    const { inFrontAtInterrupt } = this
    const hasArrived = inFrontAtInterrupt?.size && this.hasMode('isig') && !this.hasUnreadInput()
    return hasArrived ? inFrontAtInterrupt : new Set()
  }
  /**
   * Reads the program's own process. Null until it has begun a session for its terminal: before, it belongs to Orvo's session,
   * like all programs that were started from the same place. Null also once the program has ended, because another one may get
   * its id.
   */
  private readOwn(): Process | null {
    const own = this.code === null ? readProcess(this.pid) : null
    return own?.group === this.pid ? own : null
  }
  /**
   * Tells if the new process hasn't begun the session of its terminal yet. False if it can't be read: the system tells nothing about
   * a program whose main thread has ended before others, and the terminal has to close then, too.
   */
  private isBeginning(): boolean {
    const own = readProcess(this.pid)
    return this.code === null && own !== null && own.group !== this.pid
  }
  /** Sends a signal to the program itself, or to its group, if it hasn't ended. */
  private signal(signal: NodeJS.Signals, id = this.pid): void {
    if (this.code === null) sendSignal(id, signal)
  }
  /**
   * Lists the processes to end next: first the command in front, then those that a script has left behind. None on Windows, which doesn't
   * tell which processes are in a terminal.
   */
  private listNext(): Process[] {
    if (process.platform === 'win32') return []
    const { pid } = this
    const own = this.readOwn()
    const inTerminal = listProcesses().filter(({ session }) => session === (own?.session ?? pid))
    const held = listHeld(inTerminal, pid).filter(one => one.pid !== pid)
    if (!this.options.isScript)
      return held.filter(({ front, group }) => group === front && group !== own?.group)
    const inFront = held.filter(({ front, group }) => group === front)
    return inFront.length ? inFront : held
  }
  /**
   * Works like `listNext`. Once a script has ended, macOS doesn't tell any more which programs were in its terminal, so they are found by
   * the script's mark. It hides the marks of its own programs, such as `sh`, so after Ctrl+C they are known from before.
   */
  private async listRest(): Promise<Process[]> {
    if (process.platform !== 'darwin' || !this.mark || this.code === null) return this.listNext()
    const marked = await listRun(this.mark)
    const found = new Set(marked.map(({ pid }) => pid))
    return [...marked, ...this.beforeInterrupt.filter(one => !found.has(one.pid) && isStillRunning(one))]
  }
  /**
   * Asks the program to end, and then ends the processes that remain in the terminal. After `patienceMs`, a program that still runs
   * gets SIGTERM, which ends many without saving, and is then killed. A later call can shorten that time.
   */
  stop(patienceMs = SAVE_MS): Promise<void> {
    this.patientUntil = Math.min(this.patientUntil, performance.now() + patienceMs)
    return (this.stopping ??= this.end())
  }
  /**
   * Returns a function that tells when a program had enough time. One that takes single keys, such as an editor or a database's
   * prompt, has got Ctrl+C as one of them, and waits for the next. It isn't saving, so in a shell it gets no more than `SAVE_MS`.
   */
  private watchPatience(): () => boolean {
    let nextLook = performance.now() + SAVE_MS
    let takesKeys = false
    return () => {
      const now = performance.now()
      if (now > this.patientUntil) return true
      if (this.options.isScript || now < nextLook) return takesKeys
      nextLook = now + SAVE_MS
      if (process.platform === 'win32') void takesSingleKeys(this.pid).then(takes => (takesKeys = takes))
      return takesKeys || this.hasMode('-icanon')
    }
  }
  /**
   * Ends what still runs in the terminal when the program in front has ended. Such a program may be in the middle of its work, so it
   * gets the time that it needs, and the terminal names it.
   */
  private async endRest(): Promise<void> {
    let soonest = performance.now() + LAST_MS
    const isLate = this.watchPatience()
    let rest: Process[] = []
    const list = async () => (rest = (await this.listRest()).filter(one => !this.goesOn(one)))
    const isOver = () => {
      if (!isLate()) return false
      if (this.interrupted.size) {
        // The time to save is over, also for programs that a typed Ctrl+C has reached. Some of them wait for another signal.
        for (const { pid } of rest.filter(isStillRunning)) if (this.interrupted.has(pid)) askToEnd(pid)
        this.interrupted.clear()
        soonest = performance.now() + LAST_MS
      }
      return performance.now() > soonest
    }
    const late = setTimeout(() => {
      if (this.tell('Waiting for the end of', rest.filter(isStillRunning))) this.options.onRest?.()
    }, QUICK_MS)
    await endProcesses(list, isOver, new Set(this.interrupted))
    clearTimeout(late)
  }
  /**
   * Tells if a process isn't ended with its script. What was started with `nohup` goes on when its script ends by itself, as in any
   * terminal. A program of `sudo` can't be asked.
   */
  private readonly goesOn = ({ pid }: Process): boolean =>
    isOfOtherUser(pid) || (!this.stopping && outlivesScript(pid))
  /** Called when a script itself has ended. */
  private async endWithScript(): Promise<void> {
    if (!(await this.listRest()).length) return
    await this.endRest()
    this.left = (await this.listRest()).filter(this.goesOn)
    this.tell('Goes on after this script', this.left)
  }
  /** Prints a line that names processes of a script, such as those it waits for. Returns false if there are none. */
  private tell(what: string, processes: readonly Process[]): boolean {
    if (!this.options.isScript || !processes.length) return false
    const names = [...new Set(processes.map(describeProcess))].join(', ')
    this.options.onData(Buffer.from(`\r\n\x1b[2m${what}: ${names}\x1b[0m\r\n`))
    return true
  }
  private async end(): Promise<void> {
    if (process.platform === 'win32') return this.endOnWindows()
    while (this.isBeginning()) await waitToLook()
    // The shell in front of the program is held. With its end the terminal would close, and interrupt programs that still save.
    this.signal('SIGSTOP')
    const next = this.code === null ? this.listNext() : []
    const saving = this.findSaving()
    // The system passes Ctrl+C on to all programs in front, whoever they belong to.
    const needsKey = ({ front, group, pid }: Process) =>
      front === group && isOfOtherUser(pid) && !saving.has(pid)
    if (next.some(needsKey)) this.write(CTRL_C)
    // Programs that their own script asks to end. If Orvo asked them, too, many would take that for an order to end without
    // saving.
    const asked = next.filter(endsItsPrograms).flatMap(({ pid }) => listDescendants(pid))
    await interruptProcesses(next, this.watchPatience(), saving)
    if (this.code === null) {
      this.interrupted.clear()
      for (const { pid } of asked) this.interrupted.add(pid)
      await this.endRest()
    }
    // Shells also have helpers, which are in their group.
    if (!this.options.isScript) this.signal('SIGHUP', -this.pid)
    this.signal('SIGCONT')
    const until = performance.now() + SAVE_MS
    while (!this.ended) {
      if (performance.now() > until) this.signal('SIGKILL')
      await waitToLook()
      // A shell that was held before it had started the program does so only now.
      if (this.options.isScript && this.code === null) await this.endRest()
    }
  }
}
