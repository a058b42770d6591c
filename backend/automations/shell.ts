import { type ChildProcess, spawn } from 'node:child_process'

const MAX_OUTPUT = 1024 * 1024
const KILL_MS = 2000

export interface ShellResult {
  stdout: string
  stderr: string
  exitCode: number | null
}
export interface ShellRequest {
  command: string
  cwd: string
  timeoutMs: number | null
  signal: AbortSignal
  /** Called with what ends it early. */
  onStart?: (kill: () => void) => void
}

/** Ends a command with all that it started. */
function endGroup(child: ChildProcess): void {
  const signal = (name: NodeJS.Signals) => {
    try {
      if (child.pid) process.kill(-child.pid, name)
    } catch {
      // It has ended by itself.
    }
  }
  signal('SIGTERM')
  setTimeout(() => signal('SIGKILL'), KILL_MS).unref()
}

/** Runs a command without a terminal: one that asks for input gets none. */
export function runShell({ command, cwd, timeoutMs, signal, onStart }: ShellRequest): Promise<ShellResult> {
  return new Promise((done, reject) => {
    const child = spawn('/bin/sh', ['-c', command], {
      cwd,
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const kill = () => endGroup(child)
    let timer: NodeJS.Timeout | undefined
    let isLate = false
    if (timeoutMs) {
      timer = setTimeout(() => {
        isLate = true
        kill()
      }, timeoutMs)
    }
    signal.addEventListener('abort', kill, { once: true })
    onStart?.(kill)
    const output = { stdout: '', stderr: '' }
    for (const name of ['stdout', 'stderr'] as const)
      child[name].on('data', (chunk: Buffer) => {
        // The end of a flood says more than its beginning.
        output[name] = (output[name] + chunk.toString()).slice(-MAX_OUTPUT)
      })
    const settle = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', kill)
    }
    child.once('error', error => {
      settle()
      reject(error)
    })
    child.once('close', exitCode => {
      settle()
      if (isLate) reject(new Error(`The command took longer than ${timeoutMs} ms.`))
      else done({ ...output, exitCode })
    })
  })
}

/**
 * Writes a value into a command so that it stays one word there, whatever it holds. Which quotes it needs depends on those
 * around it.
 */
export function quoteForShell(text: string, before: string): string {
  let open: string | null = null
  for (let at = 0; at < before.length; at++) {
    const char = before[at]!
    if (char === '\\' && open !== "'") at++
    else if (open) open = char === open ? null : open
    else if (char === '"' || char === "'") open = char
  }
  if (open === "'") return text.replaceAll("'", `'\\''`)
  if (open === '"') return text.replace(/[\\"$`]/g, '\\$&')
  return /^[\w./:=@%+,-]+$/.test(text) ? text : `'${text.replaceAll("'", `'\\''`)}'`
}
