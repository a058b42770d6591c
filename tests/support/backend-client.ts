import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { resolve } from 'node:path'
import { BackendFrameReader, type EventFrame, type ReplyFrame } from '@shared/backend-frames.ts'
import type {
  CommandName,
  CommandPayload,
  CommandResult,
  EventName,
  EventPayload,
} from '@shared/contract/index.ts'

const program = resolve(import.meta.dirname, '..', '..', 'target', 'debug', 'velmora-sidecar')

/** Stands in for the public list of agents, so that no test asks the real one. */
export const NO_AGENTS = 'data:application/json,{"agents":[]}'

/** A client for the built backend that uses its line protocol, as the host does. */
export class BackendClient {
  readonly events: EventFrame[] = []
  /** Most tests make their projects themselves, so they also trust them. */
  trustsProjects = true
  readonly process: ChildProcess
  private readonly waiting = new Map<string, (reply: ReplyFrame) => void>()
  private readonly watchers = new Set<() => void>()
  private readonly trusted = new Set<string>()
  /** Settled when the backend knows that the last project is trusted. */
  private answer: Promise<void> | undefined

  constructor(folder: string, env: NodeJS.ProcessEnv = {}, uid?: number) {
    this.process = spawn(program, [], {
      stdio: ['pipe', 'pipe', process.env.ORVO_TEST_OUTPUT ? 'inherit' : 'ignore'],
      env: { ...process.env, ORVO_DATA: folder, ORVO_AGENT_REGISTRY: NO_AGENTS, ...env },
      uid,
    })
    this.process.stdin!.on('error', () => {})
    const frames = new BackendFrameReader((line, data) => {
      const frame = JSON.parse(line) as ReplyFrame | EventFrame
      if (data && 'event' in frame) Object.assign(frame.payload as object, { data })
      if ('event' in frame) this.events.push(frame)
      else this.waiting.get(frame.id)?.(frame)
      for (const watcher of this.watchers) watcher()
    })
    this.process.stdout!.on('data', chunk => frames.push(chunk))
  }

  invoke<N extends CommandName>(name: N, payload: CommandPayload<N>): Promise<CommandResult<N>> {
    const { cwd, path } = (payload ?? {}) as { cwd?: unknown; path?: unknown }
    const folder = name === 'add_project' ? path : cwd
    if (this.trustsProjects && typeof folder === 'string' && !this.trusted.has(folder)) {
      this.trusted.add(folder)
      const answer = Promise.all([this.answer, this.send('trust_git_repository', { cwd: folder })])
        .catch(() => {})
        .then(() => {
          if (this.answer === answer) this.answer = undefined
        })
      this.answer = answer
    }
    // Some tests send several commands at once, whose order matters. So all later ones wait as well.
    return this.answer?.then(() => this.send(name, payload)) ?? this.send(name, payload)
  }
  private send<N extends CommandName>(name: N, payload: CommandPayload<N>): Promise<CommandResult<N>> {
    return new Promise((done, reject) => {
      const id = randomUUID()
      this.waiting.set(id, reply => {
        this.waiting.delete(id)
        if ('error' in reply) reject(new Error(reply.error))
        else done(reply.result as CommandResult<N>)
      })
      this.process.stdin!.write(`${JSON.stringify({ id, kind: 'invoke', name, payload })}\n`)
    })
  }

  /** Resolves with the first matching event, past or future. */
  event<N extends EventName>(
    name: N,
    fits: (payload: EventPayload<N>) => boolean = () => true,
  ): Promise<EventPayload<N>> {
    return new Promise(done => {
      const look = () => {
        const found = this.events.find(
          ({ event, payload }) => event === name && fits(payload as EventPayload<N>),
        )
        if (!found) return
        this.watchers.delete(look)
        done(found.payload as EventPayload<N>)
      }
      this.watchers.add(look)
      look()
    })
  }

  /** Median response time while `goesOn`, in milliseconds. A busy machine delays only some responses, a busy backend all. */
  async usualDelay(goesOn: () => boolean): Promise<number> {
    const delays: number[] = []
    do {
      const asked = performance.now()
      await this.invoke('health_check', null)
      delays.push(performance.now() - asked)
    } while (goesOn())
    return delays.toSorted((a, b) => a - b)[delays.length >> 1]!
  }

  /** Ends the backend, by default in the same way as the host. */
  end(signal: 'SIGTERM' | 'SIGKILL' = 'SIGTERM'): Promise<void> {
    return new Promise(done => {
      if (this.process.exitCode !== null || this.process.signalCode) return done()
      this.process.once('exit', () => done())
      if (signal === 'SIGTERM') this.process.stdin!.end()
      this.process.kill(signal)
    })
  }
}
