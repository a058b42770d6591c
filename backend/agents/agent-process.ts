import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { reachThisComputer } from '@system/network.ts'
import { personEnvironment } from '@system/person-environment.ts'
import { listProcesses } from '@system/processes.ts'
import { ownTree, whenRead } from '@system/process-trees.ts'
import { findProgram, startOf } from '@system/programs.ts'
import { beginRun, createRunMark, endProcesses, listRun, listTree, type RunMark } from '@system/runs.ts'

/** How to start an agent. `env` may contain its keys, so it is never logged, stored or shown. */
export interface AgentLaunch {
  id: string
  name: string
  program: string
  args: string[]
  env: NodeJS.ProcessEnv
  /** How long the start may take. The agent's package may have to be downloaded first. */
  startMs: number
  /** True if the agent may know the draft of the protocol's next version. That is tried first then. */
  triesDraft?: boolean
  /** Fetches the agent's program before its first start. */
  fetch?: (signal?: AbortSignal) => Promise<void>
  /** Called after the first successful start. Missing if the agent's program was on this computer already. */
  onFetched?: () => void
}

const GRACE_MS = 1000
const MAX_ERRORS = 4000

export const agentEnvironment = ({ env }: AgentLaunch): NodeJS.ProcessEnv =>
  reachThisComputer({ ...personEnvironment(), ...env })

export class AgentProcess {
  /** The end of what the agent has written to its error output. It may contain secrets. */
  lastErrors = ''
  private readonly child: ChildProcessByStdio<Writable, Readable, Readable>
  /** Environment variable that all processes of the agent inherit. By it, they can be found and ended. */
  readonly mark: RunMark = createRunMark('agent')
  private readonly gone: Promise<void>
  private ending: Promise<void> | undefined

  constructor(launch: AgentLaunch, cwd: string) {
    const start = startOf(launch.program, launch.args)
    // A missing program is started as it is, because only then the system tells what is wrong with it.
    const { file, args, verbatim } = findProgram(start.file) ? beginRun(start) : start
    this.child = spawn(file, args, {
      // The agent gets a process group of its own, so that it can be ended together with the processes it starts.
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
  /** Calls `tell` when the agent has ended and the rest of its output was read. */
  onEnd(tell: (how: string) => void): void {
    const how = () => {
      const { signalCode, exitCode } = this.child
      return signalCode ? `signal ${signalCode}` : `exit code ${exitCode}`
    }
    void whenRead(this.child).then(() => tell(how()))
  }

  /** Ends the agent: closes its input first, and then sends signals to it and its processes. Resolves when it has ended. */
  end(): Promise<void> {
    return (this.ending ??= this.endAll())
  }
  private async endAll(): Promise<void> {
    const { pid } = this.child
    // Agents start each command in a session of its own. Once the agent has ended, nothing tells any more that these were its own.
    const before = listProcesses()
    this.child.stdin.end()
    // Windows has no signals to ask processes to end, so there the closed input alone tells the agent to save.
    if (process.platform === 'win32') await Promise.race([this.gone, sleep(GRACE_MS)])
    if (pid) await endProcesses(() => listTree(pid, before), GRACE_MS)
    await this.gone
    this.child.stdout.destroy()
    this.child.stderr.destroy()
    await endProcesses(() => listRun(this.mark, before), GRACE_MS)
  }
}
