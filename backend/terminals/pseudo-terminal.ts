import { closeSync, constants, openSync, write } from 'node:fs'
import { type IPty, spawn } from '@lydell/node-pty'

export interface PseudoTerminalOptions {
  file: string
  args: string[]
  cwd: string
  env: Record<string, string>
  cols: number
  rows: number
  onData: (bytes: Buffer) => void
  /** After the last byte has been handed over. */
  onExit: (code: number | null) => void
}

const QUIET_MS = 20
const MAX_QUEUED = 8 * 1024 * 1024
const RETRY_MS = 10
const KILL_AFTER_MS = 3000

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** A program in a terminal of its own. Nothing that it prints is lost, its last line least of all. */
export class PseudoTerminal {
  readonly pid: number
  private readonly pty: IPty & { readonly ptsName?: string; readonly fd?: number }
  private readonly queue: Buffer[] = []
  private queued = 0
  private writing = false
  private lastData = performance.now()
  private isPaused = false
  private code: number | null = null
  private ended = false
  /** The other end, held open so that the system keeps what was printed last until we have read it. */
  private otherEnd: number | null = null

  constructor(private readonly options: PseudoTerminalOptions) {
    const { file, args, cwd, env, cols, rows } = options
    this.pty = spawn(file, args, {
      name: 'xterm-256color',
      cols,
      rows,
      cwd,
      env,
      encoding: null,
    }) as typeof this.pty
    this.pid = this.pty.pid
    if (process.platform === 'linux' && this.pty.ptsName) {
      try {
        this.otherEnd = openSync(this.pty.ptsName, constants.O_RDWR | constants.O_NOCTTY)
      } catch {
        // Already over: then nothing more comes either.
      }
    }
    this.pty.onData(data => {
      this.lastData = performance.now()
      options.onData(data as unknown as Buffer)
    })
    this.pty.onExit(({ exitCode, signal }) => {
      this.code = signal ? 128 + signal : exitCode
      this.finish()
    })
    if (this.otherEnd !== null) this.watchEnd()
  }

  private watchEnd(): void {
    const timer = setInterval(() => {
      if (this.isPaused || performance.now() - this.lastData < QUIET_MS || isAlive(this.pid)) return
      clearInterval(timer)
      closeSync(this.otherEnd!)
      this.otherEnd = null
    }, 25)
  }
  private finish(): void {
    if (this.ended) return
    this.ended = true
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

  /** Only for a moment: a pause of 200 ms could cost output that comes with the end. */
  pause(): void {
    this.isPaused = true
    this.pty.pause()
  }
  resume(): void {
    this.isPaused = false
    this.lastData = performance.now()
    this.pty.resume()
  }

  /** Ends the program with everything it has started, first by asking. */
  async stop(signal: 'SIGTERM' | 'SIGHUP' = 'SIGTERM'): Promise<void> {
    const signalAll = (name: NodeJS.Signals) => {
      try {
        process.kill(process.platform === 'win32' ? this.pid : -this.pid, name)
      } catch {
        // The group is gone.
      }
    }
    signalAll(signal)
    signalAll('SIGCONT')
    const deadline = performance.now() + KILL_AFTER_MS
    while (!this.ended) {
      if (performance.now() > deadline) signalAll('SIGKILL')
      await new Promise(resolve => setTimeout(resolve, 15))
    }
    // Children that outlive their parent still belong to it.
    signalAll('SIGKILL')
  }
}
