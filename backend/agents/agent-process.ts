import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'

/** How to start an agent. `env` holds its sign-in: it is never logged, stored or shown. */
export interface AgentLaunch {
  id: string
  name: string
  program: string
  args: string[]
  env: Record<string, string>
  /** The first start may have to fetch the agent's package. */
  startMs: number
}

export type AgentProcess = ChildProcessByStdio<Writable, Readable, null>

const GRACE_MS = 1000

/** The person's environment without what is ours alone. */
export function agentEnvironment({ env }: AgentLaunch): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !/^(ORVO_|VELMORA_|SIDECAR_PATH$)/.test(name))
  return { ...Object.fromEntries(own), ...env }
}
export function startAgentProcess(launch: AgentLaunch, cwd: string): AgentProcess {
  return spawn(launch.program, launch.args, {
    cwd,
    env: agentEnvironment(launch),
    // What an agent prints beside the protocol may hold anything, keys included.
    stdio: ['pipe', 'pipe', 'ignore'],
    // A group of its own, so that what the agent started ends with it.
    detached: process.platform !== 'win32',
    shell: process.platform === 'win32' && /\.(cmd|bat)$/i.test(launch.program),
  })
}

function signal({ pid }: AgentProcess, name: 'SIGTERM' | 'SIGKILL'): void {
  if (pid === undefined) return
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, name)
  } catch {
    // It has ended already.
  }
}
/** Ends an agent and what it started: by closing its input, then by signals. */
export function endAgentProcess(child: AgentProcess): void {
  child.stdin.end()
  signal(child, 'SIGTERM')
  const timer = setTimeout(() => signal(child, 'SIGKILL'), GRACE_MS)
  child.once('exit', () => {
    clearTimeout(timer)
    signal(child, 'SIGKILL')
  })
}
