import { toErrorMessage } from '@shared/errors.ts'
import { TaskClient } from '../../task-client.ts'
import type { CallOutcome, ExtensionTasks, Question } from './extension-tasks.ts'
import { EXTENSION_PROCESS } from './extension-tasks.ts'

/** Time without a call after which the process is ended, to free its memory. */
const IDLE_MS = 60_000
const PING_MS = 2000
/**
 * If the process doesn't answer for this long, it is killed. One extension can block it for all others, and the limits within the
 * process don't notice every case.
 */
const SILENT_MS = 6000

/** Thrown when an extension had to be killed, for example because of an endless loop. */
export class ExtensionEndedError extends Error {}

/** Runs the code of all extensions in a process of its own. The process exists only while it is needed. */
export class ExtensionRunner {
  private readonly client = new TaskClient<ExtensionTasks, Question>(
    EXTENSION_PROCESS,
    'This extension was interrupted.',
  )
  private readonly starting = new Map<string, Promise<CallOutcome>>()
  private running: string[] = []
  /** The extension because of which the process was killed, if that is known. */
  private culprit: string | undefined
  /** The extensions that were running when the process was last killed. */
  private suspects = new Set<string>()
  private idle: NodeJS.Timeout | undefined
  private watch: NodeJS.Timeout | undefined
  private heardAt = 0

  constructor(
    private readonly readCode: (key: string) => Promise<string>,
    answer: (question: Question) => Promise<unknown>,
  ) {
    this.client.onNews = question => {
      const { id, key } = question
      answer(question).then(
        value => this.tell({ key, id, value }),
        error => this.tell({ key, id, error: toErrorMessage(error) || 'Failed' }),
      )
    }
  }

  async call(key: string, kind: string, name: string, ...args: unknown[]): Promise<unknown> {
    this.enter(key)
    try {
      const request = { key, kind, name, args }
      await this.starting.get(key)
      let outcome = await this.client.run('call', request)
      if ('unknown' in outcome) {
        const started = await this.start(key)
        outcome = 'error' in started ? started : await this.client.run('call', request)
      }
      if ('error' in outcome)
        throw outcome.ended ? new ExtensionEndedError(outcome.error) : new Error(outcome.error)
      return 'value' in outcome ? outcome.value : null
    } catch (error) {
      throw this.culprit === key ? new ExtensionEndedError(toErrorMessage(error)) : error
    } finally {
      this.leave(key)
    }
  }
  stop(key: string): void {
    this.starting.delete(key)
    if (this.running.length || this.idle) this.client.run('stop', { key }).catch(() => {})
  }
  close(): void {
    clearTimeout(this.idle)
    clearInterval(this.watch)
    this.idle = undefined
    this.client.close()
  }

  private tell(answer: { key: string; id: number; value?: unknown; error?: string }): void {
    // If the process has ended, nobody waits for the answer.
    if (this.running.length) this.client.run('answer', answer).catch(() => {})
  }
  private async start(key: string): Promise<CallOutcome> {
    const known = this.starting.get(key)
    if (known) return known
    const start = this.readCode(key).then(code => this.client.run('start', { key, code }))
    this.starting.set(key, start)
    try {
      return await start
    } finally {
      if (this.starting.get(key) === start) this.starting.delete(key)
    }
  }
  private enter(key: string): void {
    clearTimeout(this.idle)
    this.idle = undefined
    if (this.running.push(key) > 1) return
    this.culprit = undefined
    this.heardAt = performance.now()
    let last = this.heardAt
    this.watch = setInterval(() => {
      const now = performance.now()
      // The backend itself was blocked, so it couldn't hear the process. That isn't the process's fault.
      if (now - last > 2 * PING_MS) this.heardAt = now
      last = now
      if (now - this.heardAt > SILENT_MS) {
        const running = new Set(this.running)
        const again = [...running].filter(key => this.suspects.has(key))
        if (running.size === 1) [this.culprit] = running
        else if (again.length === 1) [this.culprit] = again
        this.suspects = running
        this.client.kill()
      } else
        this.client.run('ping', null).then(
          () => (this.heardAt = performance.now()),
          () => {},
        )
    }, PING_MS)
  }
  private leave(key: string): void {
    this.running.splice(this.running.indexOf(key), 1)
    if (this.running.length) return
    clearInterval(this.watch)
    this.idle = setTimeout(() => this.close(), IDLE_MS)
  }
}
