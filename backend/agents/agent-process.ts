import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { startOf } from '@system/programs.ts'
import { ownTree, signalTree } from '@system/process-trees.ts'
import { createRunMark, endRun, type RunMark } from './marked-processes.ts'

/** How to start an agent. `env` may hold its keys, so it is never logged, stored or shown. */
export interface AgentLaunch {
  id: string
  name: string
  program: string
  args: string[]
  env: Record<string, string>
  /** Longest time for the start, which may have to download the agent's package. */
  startMs: number
  /** Try the draft of the protocol's next version first. */
  triesDraft?: boolean
}

const GRACE_MS = 1000
/** Wait for the rest of the output. A child process may keep it open for ever. */
const LAST_WORDS_MS = 500
const MAX_ERRORS = 4000

/** The person's environment without the app's own variables. */
export function agentEnvironment({ env }: AgentLaunch): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !/^(ORVO_|VELMORA_|SIDECAR_PATH$)/.test(name))
  return { ...Object.fromEntries(own), ...env }
}

export class AgentProcess {
  /** The end of the error output. It may contain secrets. */
  lastErrors = ''
  private readonly child: ChildProcessByStdio<Writable, Readable, Readable>
  /** An environment variable that all child processes inherit, to find and end them. */
  readonly mark: RunMark = createRunMark()
  private readonly gone: Promise<void>
  private ending: Promise<void> | undefined

  constructor(launch: AgentLaunch, cwd: string) {
    const { file, args, verbatim } = startOf(launch.program, launch.args)
    this.child = spawn(file, args, {
      // A process group of its own, to end it together with its children.
      ...ownTree(),
      cwd,
      env: { ...agentEnvironment(launch), ...this.mark.env },
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsVerbatimArguments: verbatim,
    })
    this.child.stderr.on('data', (chunk: Buffer) => {
      this.lastErrors = (this.lastErrors + chunk.toString()).slice(-MAX_ERRORS)
    })
    this.gone = new Promise(done => {
      this.child.once('exit', () => done())
      this.child.once('error', () => done())
    })
  }

  get output(): Readable {
    return this.child.stdout
  }
  get input(): Writable {
    return this.child.stdin
  }
  onFailedStart(tell: (error: Error) => void): void {
    this.child.once('error', tell)
  }
  /** Called after the remaining output is read. */
  onEnd(tell: (how: string) => void): void {
    const how = () => {
      const { signalCode, exitCode } = this.child
      return signalCode ? `signal ${signalCode}` : `exit code ${exitCode}`
    }
    this.child.once('close', () => tell(how()))
    this.child.once('exit', () => setTimeout(() => tell(how()), LAST_WORDS_MS).unref())
  }

  /** Closes the agent's input, then sends signals to it and its children. Resolves when the agent has ended. */
  end(): Promise<void> {
    return (this.ending ??= this.endAll())
  }
  private async endAll(): Promise<void> {
    this.child.stdin.end()
    signalTree(this.child, 'SIGTERM')
    const timer = setTimeout(() => signalTree(this.child, 'SIGKILL'), GRACE_MS)
    await this.gone
    clearTimeout(timer)
    signalTree(this.child, 'SIGKILL')
    this.child.stdout.destroy()
    this.child.stderr.destroy()
    await endRun(this.mark)
  }
}
