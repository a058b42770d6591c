import { AsyncLocalStorage } from 'node:async_hooks'
import { once } from 'node:events'
import { LineSplitter } from '@shared/backend-frames.ts'
import {
  type FailedReply,
  type FailureReason,
  fromFailedReply,
  KnownError,
  toFailedReply,
  UNANSWERED,
} from '@shared/errors.ts'
import { remoteStop } from './git/remote-stops.ts'
import { type EnvironmentNews, type OwnProcess, startOwnProcess, takeEnvironment } from './own-process.ts'
import { explainFailure } from './storage/explain-failure.ts'

/** The tasks of a helper process, by name. Arguments and results are sent as JSON. */
type Tasks = Record<string, (given: never) => unknown>

interface Request {
  id: number
  name: string
  args: unknown
}
/** Asks the process to stop a task. */
interface Stop {
  stop: number
}
/** The backend's answer to a question of the process. */
type Answer = { answered: number } & ({ answer: unknown } | FailedReply)
type Reply<News> =
  | { id: number; result: unknown }
  | ({ id: number } & FailedReply)
  | { news: News }
  | { asked: number; question: unknown }

/**
 * Runs tasks for the backend. Ends when the backend has ended, which closes standard input. `finish` resolves when no task is
 * left half done.
 */
export function serveTasks<News>(
  createTasks: (tell: (news: News) => void, ask: (question: unknown) => Promise<unknown>) => Tasks,
  finish?: () => Promise<void>,
): void {
  const write = (reply: Reply<News>) => process.stdout.write(`${JSON.stringify(reply)}\n`)
  // Tasks would wait forever for answers that can't come any more.
  const ending = new AbortController()
  const unanswered = once(ending.signal, 'abort').then(() => Promise.reject(new KnownError(UNANSWERED)))
  unanswered.catch(() => {})
  async function end(): Promise<void> {
    ending.abort()
    await finish?.()
    process.exit(0)
  }
  // The backend has ended, so nobody would get an answer.
  process.stdout.on('error', end)
  const asked: ((answer: Answer) => void)[] = []
  async function ask(question: unknown): Promise<unknown> {
    const answered = new Promise<Answer>(take => write({ asked: asked.push(take) - 1, question }))
    const given = await Promise.race([answered, unanswered])
    if ('error' in given) throw fromFailedReply(given)
    return given.answer
  }
  const tasks = createTasks(news => write({ news }), ask)
  const running = new Map<number, AbortController>()
  const lines = new LineSplitter(line => {
    const request = JSON.parse(line) as Request | Stop | Answer | EnvironmentNews
    if ('environment' in request) return takeEnvironment(request.environment)
    if ('answered' in request) return asked[request.answered]!(request)
    if ('stop' in request) return running.get(request.stop)?.abort()
    const { id, name, args } = request
    const task = tasks[name] as (given: unknown) => Promise<unknown>
    const stopping = new AbortController()
    running.set(id, stopping)
    remoteStop
      .run(stopping.signal, async () => task(args))
      .then(
        result => write({ id, result }),
        // The codes of failed file accesses don't reach the backend, so they are explained here.
        (error: Error) => write({ id, ...toFailedReply(error, explainFailure(error)) }),
      )
      .finally(() => running.delete(id))
  })
  process.stdin.on('data', chunk => lines.push(chunk))
  process.stdin.on('end', end)
}

/** Starts a process so that what follows from its messages isn't stopped with the request for which it was started. */
const outsideRequests = AsyncLocalStorage.snapshot()

interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** A process that runs for less than this may fail each time. So it isn't started again by itself. */
const STEADY_MS = 5000

/** Runs tasks in a helper process. The process is started with the first task, and again if it has ended. */
export class TaskClient<Offered extends Tasks, News = never> {
  /** Called for messages that the process sends by itself. */
  onNews: (news: News) => void = () => {}
  /** Called when the process asks something that only the backend can answer. */
  onQuestion: (question: unknown) => Promise<unknown> = () => Promise.resolve(null)
  /** Called when the process has ended unexpectedly. Everything that it knew is lost. */
  onLost: () => void = () => {}
  private child: OwnProcess | undefined
  private lastId = 0
  private readonly waiting = new Map<number, Waiting>()

  constructor(
    /** Command-line argument that selects the kind of helper process. */
    private readonly argument: string,
    private readonly interrupted: string,
    private readonly interruption?: FailureReason,
  ) {}

  /** Runs a task. It is stopped when `remoteStop` is aborted meanwhile. After that, tasks still run, because they clean up. */
  async run<N extends keyof Offered & string>(
    name: N,
    args: Parameters<Offered[N]>[0],
  ): Promise<Awaited<ReturnType<Offered[N]>>> {
    const id = ++this.lastId
    const signal = remoteStop.getStore()
    const stop = () => this.child?.send({ stop: id } satisfies Stop)
    try {
      return await new Promise((resolve, reject) => {
        this.waiting.set(id, { resolve: result => resolve(result as never), reject })
        const request: Request = { id, name, args }
        outsideRequests(() => this.start()).send(request)
        signal?.addEventListener('abort', stop)
      })
    } finally {
      signal?.removeEventListener('abort', stop)
    }
  }
  /** Ends the process. The next task starts a new one. */
  close(): void {
    this.child?.close()
    this.child = undefined
  }

  /** Kills the process, even if it hangs. Tasks that are running fail. */
  kill(): void {
    this.child?.kill()
  }

  private start(): OwnProcess {
    if (this.child) return this.child
    const startedAt = performance.now()
    const child = startOwnProcess<Reply<News>>(
      this.argument,
      reply => {
        if ('asked' in reply)
          void this.onQuestion(reply.question)
            .then(
              answer => ({ answer }),
              // The task would wait forever, and all others in its repository with it.
              (error: unknown) => toFailedReply(error),
            )
            .then(answer => child.send({ answered: reply.asked, ...answer } satisfies Answer))
        else this.settle(reply)
      },
      () => {
        // A newer process is running already, so the end of the old one changes nothing.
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
  private settle(reply: Exclude<Reply<News>, { asked: number }>): void {
    if ('news' in reply) return this.onNews(reply.news)
    const waiting = this.waiting.get(reply.id)
    this.waiting.delete(reply.id)
    if ('error' in reply) waiting?.reject(fromFailedReply(reply))
    else waiting?.resolve(reply.result)
  }
}
