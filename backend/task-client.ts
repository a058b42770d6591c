import { LineSplitter } from '@shared/backend-frames.ts'
import { type FailureReason, KnownError, reasonOf } from '@shared/errors.ts'
import { inOneCommand } from './git/locate-repository.ts'
import { type OwnProcess, startOwnProcess } from './own-process.ts'

/** What a process of ours can do, by name: plain data in, plain data out. */
type Tasks = Record<string, (given: never) => unknown>

interface Request {
  id: number
  name: string
  args: unknown
}
type Reply<News> =
  | { id: number; result: unknown }
  | { id: number; error: string; reason?: FailureReason }
  | { news: News }

/** Answers what the backend asks, until it ends; `finish` settles when nothing is left half done. */
export function serveTasks<News>(
  createTasks: (tell: (news: News) => void) => Tasks,
  finish?: () => Promise<void>,
): void {
  const write = (reply: Reply<News>) => process.stdout.write(`${JSON.stringify(reply)}\n`)
  async function end(): Promise<void> {
    await finish?.()
    process.exit(0)
  }
  // Nobody is left who would hear an answer.
  process.stdout.on('error', end)
  const tasks = createTasks(news => write({ news }))
  const lines = new LineSplitter(line => {
    const { id, name, args } = JSON.parse(line) as Request
    const task = tasks[name] as (given: unknown) => Promise<unknown>
    inOneCommand(() => task(args)).then(
      result => write({ id, result }),
      (error: Error) => write({ id, error: error.message, reason: reasonOf(error) }),
    )
  })
  process.stdin.on('data', chunk => lines.push(chunk))
  process.stdin.on('end', end)
}

interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** One that ends sooner may do so each time that it is started. */
const STEADY_MS = 5000

/** Asks such a process, which is started when first needed and again when it ended. */
export class TaskClient<Offered extends Tasks, News = never> {
  /** Told what the process says without being asked. */
  onNews: (news: News) => void = () => {}
  /** Told when the process ended by itself, with all that it has kept. */
  onLost: () => void = () => {}
  private child: OwnProcess | undefined
  private lastId = 0
  private readonly waiting = new Map<number, Waiting>()

  constructor(
    /** The argument that makes our own program this process. */
    private readonly argument: string,
    private readonly interrupted: string,
    private readonly interruption?: FailureReason,
  ) {}

  run<N extends keyof Offered & string>(
    name: N,
    args: Parameters<Offered[N]>[0],
  ): Promise<Awaited<ReturnType<Offered[N]>>> {
    return new Promise((resolve, reject) => {
      const id = ++this.lastId
      this.waiting.set(id, { resolve: result => resolve(result as never), reject })
      const request: Request = { id, name, args }
      this.start().send(request)
    })
  }
  /** Another one is started when it is needed again. */
  close(): void {
    this.child?.close()
    this.child = undefined
  }

  /** Also ends one that hangs; what it was asked fails. */
  kill(): void {
    this.child?.kill()
  }

  private start(): OwnProcess {
    if (this.child) return this.child
    const startedAt = performance.now()
    const child = startOwnProcess<Reply<News>>(
      this.argument,
      reply => this.settle(reply),
      () => {
        // The next one works already.
        if (this.child && this.child !== child) return
        const isLost = this.child !== undefined && performance.now() - startedAt > STEADY_MS
        this.child = undefined
        for (const request of this.waiting.values())
          request.reject(new KnownError(this.interrupted, this.interruption))
        this.waiting.clear()
        if (isLost) this.onLost()
      },
    )
    this.child = child
    return child
  }
  private settle(reply: Reply<News>): void {
    if ('news' in reply) return this.onNews(reply.news)
    const waiting = this.waiting.get(reply.id)
    this.waiting.delete(reply.id)
    if ('error' in reply) waiting?.reject(new KnownError(reply.error, reply.reason))
    else waiting?.resolve(reply.result)
  }
}
