import { type OwnProcess, startOwnProcess } from '../own-process.ts'
import type { GitReply, GitRequest, GitTasks } from './git-tasks.ts'
import type { WorktreeChange } from './worktrees/worktree-leases.ts'

/** The argument that makes our own program the git process. */
export const GIT_PROCESS = 'git-process'

interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** Asks the git process, which is started when first needed and again when it ended. */
export class GitClient {
  /** Told what changes in the checkouts that are watched. */
  onWorktreeChange: (change: WorktreeChange) => void = () => {}
  private child: OwnProcess | undefined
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
      this.start().send(request)
    })
  }
  close(): void {
    this.child?.close()
  }

  private start(): OwnProcess {
    return (this.child ??= startOwnProcess<GitReply>(
      GIT_PROCESS,
      reply => this.settle(reply),
      () => {
        this.child = undefined
        for (const request of this.waiting.values())
          request.reject(new Error('Git was interrupted. Try again.'))
        this.waiting.clear()
      },
    ))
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
