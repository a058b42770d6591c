import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { LineSplitter } from '@shared/backend-frames.ts'
import type { GitReply, GitRequest, GitTasks } from './git-tasks.ts'
import type { WorktreeChange } from './worktree-leases.ts'

/** The argument that makes our own program the git process. */
export const GIT_PROCESS = 'git-process'

type Child = ChildProcessByStdio<Writable, Readable, null>
interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** Asks the git process, which is started when first needed and again when it ended. */
export class GitClient {
  /** Told what changes in the checkouts that are watched. */
  onWorktreeChange: (change: WorktreeChange) => void = () => {}
  private child: Child | undefined
  private lastId = 0
  private readonly waiting = new Map<number, Waiting>()

  run<N extends keyof GitTasks>(
    name: N,
    args: Parameters<GitTasks[N]>[0],
  ): Promise<Awaited<ReturnType<GitTasks[N]>>> {
    return new Promise((resolve, reject) => {
      const id = ++this.lastId
      this.waiting.set(id, { resolve: result => resolve(result as never), reject })
      const request: GitRequest = { id, name, args }
      this.start().stdin.write(`${JSON.stringify(request)}\n`)
    })
  }
  close(): void {
    this.child?.stdin.end()
  }

  private start(): Child {
    if (this.child) return this.child
    // A packaged program is its own script.
    const script = process.argv[1] === process.execPath ? [] : [process.argv[1]!]
    const child = spawn(process.execPath, [...script, GIT_PROCESS], { stdio: ['pipe', 'pipe', 'inherit'] })
    const lines = new LineSplitter(line => this.settle(JSON.parse(line) as GitReply))
    child.stdout.on('data', chunk => lines.push(chunk))
    child.stdin.on('error', () => {})
    const end = () => {
      if (this.child !== child) return
      this.child = undefined
      for (const request of this.waiting.values())
        request.reject(new Error('Git was interrupted. Try again.'))
      this.waiting.clear()
    }
    child.once('error', end)
    child.once('close', end)
    return (this.child = child)
  }
  private settle(reply: GitReply): void {
    if ('changed' in reply) return this.onWorktreeChange(reply.changed)
    const waiting = this.waiting.get(reply.id)
    this.waiting.delete(reply.id)
    if ('error' in reply) waiting?.reject(new Error(reply.error))
    else waiting?.resolve(reply.result)
  }
}

export const gitClient = new GitClient()
