import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { startOf } from '@system/programs.ts'
import { ownTree, signalTree } from '@system/process-trees.ts'
import { createRunMark, endRun, type RunMark } from './marked-processes.ts'

/** How to start an agent. `env` holds its sign-in: it is never logged, stored or shown. */
export interface AgentLaunch {
  id: string
  name: string
  program: string
  args: string[]
  env: Record<string, string>
  /** The first start may have to fetch the agent's package. */
  startMs: number
  /** It is spoken to in the draft of the protocol's next version, if it knows that. */
  triesDraft?: boolean
}

const GRACE_MS = 1000
/** A child of an agent may hold its output open for ever. */
const LAST_WORDS_MS = 500
const MAX_ERRORS = 4000

/** The person's environment without what is ours alone. */
export function agentEnvironment({ env }: AgentLaunch): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !/^(ORVO_|VELMORA_|SIDECAR_PATH$)/.test(name))
  return { ...Object.fromEntries(own), ...env }
}

/** A running agent and what it started. */
export class AgentProcess {
  /** What it printed last beside the protocol. It may hold anything, keys included. */
  lastErrors = ''
  private readonly child: ChildProcessByStdio<Writable, Readable, Readable>
  /** Borne by all that the agent starts. */
  readonly mark: RunMark = createRunMark()
  private readonly gone: Promise<void>
  private ending: Promise<void> | undefined

  constructor(launch: AgentLaunch, cwd: string) {
    const { file, args, verbatim } = startOf(launch.program, launch.args)
    this.child = spawn(file, args, {
      // So that what the agent started ends with it.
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
  /** What it said last is still read before. */
  onEnd(tell: (how: string) => void): void {
    const how = () => {
      const { signalCode, exitCode } = this.child
      return signalCode ? `signal ${signalCode}` : `exit code ${exitCode}`
    }
    this.child.once('close', () => tell(how()))
    this.child.once('exit', () => setTimeout(() => tell(how()), LAST_WORDS_MS).unref())
  }

  /** Ends the agent and what it started, by closing its input, then by signals; settles when it is gone. */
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
