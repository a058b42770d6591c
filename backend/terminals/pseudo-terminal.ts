import { randomBytes } from 'node:crypto'
import { closeSync, constants, openSync, write, writeSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { IPty } from '@lydell/node-pty'
import { isRunning, listBackground, listDescendants, markRun } from './process-tree.ts'

export interface PseudoTerminalOptions {
  file: string
  args: string[]
  /** The arguments are one text for Windows already. */
  verbatim?: true
  cwd: string
  env: Record<string, string>
  cols: number
  rows: number
  /** Names the run of a script, which ends with all that it has put into the background. */
  run?: string
  onData: (bytes: Buffer) => void
  /** After the last byte has been handed over. */
  onExit: (code: number | null) => void
}

const MAX_QUEUED = 8 * 1024 * 1024
const RETRY_MS = 10
/** After so many tries without a byte something else holds up the terminal, such as Ctrl+S. */
const MAX_SILENT_TRIES = 30
/** A program left behind may print without end, and so leave no room for the last word. */
const MAX_TRIES = 200
const KILL_AFTER_MS = 3000
const NOTHING = Buffer.alloc(0)

const require = createRequire(import.meta.url)
/** It has programs for the usual systems only: on another, terminals fail, and nothing else. */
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
  readonly _socket: { destroy: () => void }
  /** Set, it keeps the library from closing the terminal 200 ms after the program's end, read or not. */
  _emittedClose: boolean
}

/** A program in a terminal of its own. Nothing that it prints is lost, its last line least of all. */
export class PseudoTerminal {
  readonly pid: number
  private readonly pty: Pty
  private readonly queue: Buffer[] = []
  private queued = 0
  private writing = false
  private code: number | null = null
  private ended = false
  /** The other end, held open so that the system keeps what was printed last until we have read it. */
  private otherEnd: number | null = null
  /** Written to the other end when the program is gone: once we read it, we have read all that came before. */
  private lastWord: Buffer | null = null
  /** May be the beginning of the last word. */
  private held = NOTHING
  private silentTries = 0

  constructor(private readonly options: PseudoTerminalOptions) {
    const { file, args, verbatim, cwd, cols, rows, run } = options
    const env = { ...options.env, ...(run && markRun(run)) }
    const named = { name: 'xterm-256color', cols, rows, cwd, env, encoding: null }
    this.pty = loadPtys().spawn(file, verbatim ? args.join(' ') : args, named) as Pty
    this.pid = this.pty.pid
    if (process.platform === 'linux' && this.pty.ptsName) {
      try {
        const { O_RDWR, O_NOCTTY, O_NONBLOCK } = constants
        this.otherEnd = openSync(this.pty.ptsName, O_RDWR | O_NOCTTY | O_NONBLOCK)
        this.pty._emittedClose = true
      } catch {
        // Already over: then nothing more comes either.
      }
    }
    // On Windows it is always text.
    this.pty.onData((data: string | Buffer) => this.take(typeof data === 'string' ? Buffer.from(data) : data))
    this.pty.onExit(({ exitCode, signal }) => {
      this.code = signal ? 128 + signal : exitCode
      if (this.otherEnd === null) return this.finish()
      this.lastWord = Buffer.from(randomBytes(12).toString('hex'))
      this.sendLastWord(this.lastWord, MAX_TRIES)
    })
  }

  private take(bytes: Buffer): void {
    this.silentTries = 0
    if (!this.lastWord) return this.options.onData(bytes)
    const all = Buffer.concat([this.held, bytes])
    const at = all.indexOf(this.lastWord)
    const end = at < 0 ? Math.max(0, all.length - this.lastWord.length + 1) : at
    this.held = all.subarray(end)
    if (end) this.options.onData(all.subarray(0, end))
    if (at >= 0) this.finish()
  }
  private sendLastWord(rest: Buffer, triesLeft: number): void {
    if (this.ended) return
    let written = 0
    try {
      if (rest.length) written = writeSync(this.otherEnd!, rest)
    } catch {
      // Full: there is room when we have read more.
    }
    if (++this.silentTries > MAX_SILENT_TRIES || !triesLeft) {
      if (this.held.length) this.options.onData(this.held)
      return this.finish()
    }
    setTimeout(() => this.sendLastWord(rest.subarray(written), triesLeft - 1), RETRY_MS)
  }
  private finish(): void {
    if (this.ended) return
    this.ended = true
    if (this.otherEnd !== null) {
      closeSync(this.otherEnd)
      this.pty._socket.destroy()
    }
    this.options.onExit(this.code)
  }

  /** False when the program hasn't read for so long that no more fits. */
  write(data: string): boolean {
    const bytes = Buffer.from(data)
    if (this.queued + bytes.length > MAX_QUEUED) return false
    this.queue.push(bytes)
    this.queued += bytes.length
    if (!this.writing) this.writeNext()
    return true
  }
  private writeNext(): void {
    const bytes = this.queue[0]
    this.writing = bytes !== undefined && !this.ended
    if (!this.writing) return
    const { fd } = this.pty
    if (fd === undefined) {
      this.pty.write(bytes!.toString())
      this.shiftQueue(bytes!.length)
      return this.writeNext()
    }
    write(fd, bytes!, (error, written) => {
      if (error && error.code !== 'EAGAIN') {
        this.queue.length = 0
        this.queued = 0
        this.writing = false
        return
      }
      this.shiftQueue(written ?? 0)
      // A full terminal is asked again after a while instead of at once.
      if (error) setTimeout(() => this.writeNext(), RETRY_MS)
      else this.writeNext()
    })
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
      if (!this.ended) this.pty.resize(cols, rows)
    } catch {
      // It ended a moment ago.
    }
  }

  pause(): void {
    this.pty.pause()
  }
  resume(): void {
    this.pty.resume()
  }

  /** Ends all that shares the terminal: Windows knows no asking. */
  private async close(patienceMs: number): Promise<void> {
    if (!this.ended) this.pty.kill()
    for (const end = performance.now() + patienceMs; !this.ended && performance.now() < end;)
      await new Promise(resolve => setTimeout(resolve, 15))
  }

  /** Ends the program with everything it has started, first by asking. */
  async stop(signal: 'SIGTERM' | 'SIGHUP' = 'SIGTERM', patienceMs = KILL_AFTER_MS): Promise<void> {
    if (process.platform === 'win32') return this.close(patienceMs)
    // What somebody has detached from a shell is meant to outlive it.
    const tree = signal === 'SIGTERM' ? listDescendants(this.pid) : []
    const { run } = this.options
    const others = new Set(tree)
    const isAnyRunning = () => [...others].some(isRunning)
    const send = (name: NodeJS.Signals, pids: readonly number[]) => {
      for (const pid of pids)
        try {
          process.kill(pid, name)
        } catch {
          // Gone already.
        }
    }
    const signalAll = (name: NodeJS.Signals) => send(name, [-this.pid, ...[...others].filter(isRunning)])
    signalAll(signal)
    signalAll('SIGCONT')
    // On a busy machine it takes long to find these, and there may be no time left.
    const background = (run ? await listBackground(run) : []).filter(
      pid => pid !== this.pid && !others.has(pid),
    )
    send(signal, background)
    send('SIGCONT', background)
    for (const pid of background) others.add(pid)
    const deadline = performance.now() + patienceMs
    const isOver = () => performance.now() > deadline
    while (!this.ended || (!isOver() && isAnyRunning())) {
      if (isOver()) signalAll('SIGKILL')
      await new Promise(resolve => setTimeout(resolve, 15))
    }
    signalAll('SIGKILL')
  }
}
