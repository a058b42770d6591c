import { spawn } from 'node:child_process'
import { personEnvironment } from '@system/person-environment.ts'
import { byPlainShell } from '@system/plain-shell.ts'
import { ownTree, signalTree, whenRead } from '@system/process-trees.ts'
import { endProcesses, listGroup } from '@system/runs.ts'

const MAX_OUTPUT = 1024 * 1024
/** How much of an output is read, in characters or bytes. If there is this much, its beginning is missing. */
export const MAX_READ = MAX_OUTPUT + 1
/** Returns an output that was read. Of a long one, only the end is kept, because that is the most useful part. */
export const keepEnd = (output: string, length = output.length): string =>
  length < MAX_READ
    ? output
    : `[Orvo has kept only the last megabyte of this output.]\n${output.slice(-MAX_OUTPUT)}`
/** How long a command may take to end if it has taken too long already, or is killed. */
const KILL_MS = 2000

export interface ShellResult {
  stdout: string
  stderr: string
  exitCode: number | null
}
export interface ShellCommand {
  command: string
  cwd: string
  /** All variables of the command. Without them, it gets the person's. */
  env?: Readonly<NodeJS.ProcessEnv>
}
export interface ShellRequest extends ShellCommand {
  timeoutMs: number | null
  /** Asks the command to end. It may take as long as it needs for that. */
  signal: AbortSignal
  /** Called when the command has started, with a function that ends it soon. */
  onStart?: (kill: () => void) => void
}

export interface StartedShell {
  done: Promise<ShellResult>
  /** Asks the command and its processes to end. Those that still run when `isOver` returns true are killed. */
  end: (isOver: () => boolean) => Promise<void>
}
/** Starts a command. It has no terminal, so it can't ask for input. */
function startShell({ command, cwd, env }: ShellCommand): StartedShell {
  const { file, args, env: own } = byPlainShell(command)
  const child = spawn(file, args, {
    ...ownTree(),
    cwd,
    env: { ...(env ?? personEnvironment()), ...own },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const output = { stdout: '', stderr: '' }
  for (const name of ['stdout', 'stderr'] as const)
    child[name].setEncoding('utf8').on('data', (text: string) => {
      output[name] += text
      if (output[name].length > 2 * MAX_READ) output[name] = output[name].slice(-MAX_READ)
    })
  const done = new Promise<ShellResult>((resolve, reject) => {
    child.once('error', reject)
    // The outputs stay open after that: a server that the command has left in the background would fail if it couldn't print.
    void whenRead(child).then(exitCode =>
      resolve({ stdout: keepEnd(output.stdout), stderr: keepEnd(output.stderr), exitCode }),
    )
  })
  return {
    done,
    async end(isOver) {
      if (process.platform === 'win32') signalTree(child, 'SIGKILL')
      else await endProcesses(() => (child.pid ? listGroup(child.pid) : []), isOver)
    },
  }
}

/** Runs a command, until it ends, takes too long or is cancelled. */
export async function runShell(request: ShellRequest, start = startShell): Promise<ShellResult> {
  const { onStart, signal, timeoutMs } = request
  signal.throwIfAborted()
  const shell = start(request)
  let patientUntil = Infinity
  let ending: Promise<void> | undefined
  const ask = () => (ending ??= shell.end(() => performance.now() > patientUntil))
  const kill = () => {
    patientUntil = Math.min(patientUntil, performance.now() + KILL_MS)
    void ask()
  }
  let isLate = false
  const late = () => {
    isLate = true
    kill()
  }
  const timer = timeoutMs ? setTimeout(late, timeoutMs) : undefined
  signal.addEventListener('abort', ask, { once: true })
  onStart?.(kill)
  try {
    const result = await shell.done
    // Programs that the command has started may be in the middle of their work, too.
    await ending
    if (isLate) throw new Error(`The command took longer than ${timeoutMs} ms.`)
    return result
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', ask)
  }
}
