import type { ChildProcess } from 'node:child_process'
import type { HostFrame } from '@shared/backend-frames.ts'
import {
  type BackendHealthSnapshot,
  type BackendHealthStatus,
  BackendUnavailableError,
  createInitialBackendHealthSnapshot,
} from '@shared/backend-health.ts'
import { waitsForDisk } from '@system/processes.ts'
import { resolveSidecarBinaryPath, waitForChildExit } from './sidecar-process.ts'
import { type EventRelay, SidecarRpcClient } from './sidecar-rpc.ts'

export interface SidecarOptions {
  spawnProcess: (path: string) => ChildProcess
  /** Required version of the backend; any if absent. */
  requiredVersion?: string
  binaryPath?: () => string
  pingIntervalMs?: number
  pingTimeoutMs?: number
  /** Timeout of the first reply, before which the backend loads its data. */
  startTimeoutMs?: number
  restartDelayMs?: number
  /** How long a backend that doesn't respond may take to end. */
  exitTimeoutMs?: number
  /** How long a healthy one may take. It gives the person's programs time to save. */
  savingTimeoutMs?: number
}

/**
 * Number of further checks before a healthy backend counts as stuck. A computer that runs out of memory can hold it up for half a
 * minute, and a restart would end all terminals and agents.
 */
const MORE_TRIES = 14
/** Shown to people, so these don't mention processes or health checks. */
const STOPPED_RESPONDING = 'Backend stopped responding. Reconnecting.'
const ENDED = "Orvo's backend ended before it answered. It starts again by itself."

/** Keeps the backend running: starts it, checks its health and restarts it if needed. */
export class Sidecar {
  private readonly options: Required<Omit<SidecarOptions, 'requiredVersion'>> & { requiredVersion?: string }
  private health = createInitialBackendHealthSnapshot()
  private readonly listeners = new Set<(health: BackendHealthSnapshot) => void>()
  private readonly eventListeners = new Set<EventRelay>()
  private child: ChildProcess | null = null
  private client: SidecarRpcClient | null = null
  private exit: Promise<void> = Promise.resolve()
  private generation = 0
  /** Number of the last backend process that has replied. */
  private answered = 0
  private failures = 0
  private stopping = false
  private probing = false
  private pingTimer: NodeJS.Timeout | undefined
  private restartTimer: NodeJS.Timeout | undefined

  constructor(options: SidecarOptions) {
    this.options = {
      binaryPath: resolveSidecarBinaryPath,
      pingIntervalMs: 5000,
      pingTimeoutMs: 2000,
      startTimeoutMs: 15_000,
      restartDelayMs: 1000,
      exitTimeoutMs: 3000,
      savingTimeoutMs: 10_000,
      ...options,
    }
  }

  start(): void {
    if (this.child || this.restartTimer) return
    this.stopping = false
    this.setHealth('starting', 'Starting backend', null)
    this.spawnNow()
  }

  getHealth(): BackendHealthSnapshot {
    return { ...this.health }
  }
  onHealth(listener: (health: BackendHealthSnapshot) => void): () => void {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }
  /** Includes events of later backend processes. Returns a function that unsubscribes. */
  onEvent(listener: EventRelay): () => void {
    this.eventListeners.add(listener)
    return () => this.eventListeners.delete(listener)
  }

  /** With `asText` the result is a `JsonText`, which is forwarded to the page. */
  async invoke(command: string, payload?: unknown, { asText = false } = {}): Promise<unknown> {
    // Requests wait with a backend that waits for a disk.
    const isKept = this.client && this.answered === this.generation
    if (this.health.status !== 'ready' && !isKept) throw new BackendUnavailableError(this.getHealth())
    if (!this.client) throw new Error('Sidecar is not running')
    return this.client.invoke(command, payload, { asText })
  }
  send(frame: HostFrame): void {
    this.client?.send(frame)
  }

  async restart(reason = 'manual restart'): Promise<void> {
    this.failures = 0
    this.stopping = false
    this.cancelRestart()
    this.client?.failAllPending(new BackendUnavailableError(this.getHealth(), 'Sidecar restarting'))
    const ended = this.terminate()
    this.setHealth('restarting', reason, null)
    await ended
    this.spawnNow()
  }

  /** Resolves when the backend has ended or was killed. */
  async stop(): Promise<void> {
    this.stopping = true
    this.cancelRestart()
    clearInterval(this.pingTimer)
    this.client?.failAllPending(new BackendUnavailableError(this.getHealth(), 'Sidecar stopped'))
    if (this.health.status !== 'stopped') this.setHealth('stopped', 'Backend stopped', null)
    const deadline = new Promise<void>(resolve =>
      setTimeout(resolve, this.options.savingTimeoutMs + 200).unref(),
    )
    await Promise.race([this.terminate(), deadline])
  }

  private spawnNow(): void {
    if (this.child || this.stopping) return
    let child: ChildProcess
    try {
      child = this.options.spawnProcess(this.options.binaryPath())
    } catch (error) {
      this.scheduleRestart(`Sidecar failed to start: ${(error as Error).message}`)
      return
    }
    this.child = child
    this.client = new SidecarRpcClient(child)
    this.client.onEvent((...event) => {
      for (const listener of this.eventListeners) listener(...event)
    })
    this.generation++
    const status = this.health.status === 'restarting' ? 'restarting' : 'starting'
    this.setHealth(status, this.health.reason, null)
    child.on('error', error => {
      console.error('[sidecar] failed to start:', error)
      this.failed(child, `Sidecar failed to start: ${error.message}`)
    })
    child.on('exit', (code, signal) => {
      if (code !== 0) console.error(`[sidecar] exited (code=${code}, signal=${signal})`)
      this.failed(child, 'Sidecar process exited')
    })
    clearInterval(this.pingTimer)
    this.pingTimer = setInterval(() => void this.checkHealth(), this.options.pingIntervalMs)
    void this.checkHealth()
  }

  private failed(child: ChildProcess, message: string): void {
    if (child !== this.child || this.stopping) return
    this.client?.failAllPending(new BackendUnavailableError(this.getHealth(), ENDED))
    this.child = null
    this.client = null
    clearInterval(this.pingTimer)
    this.scheduleRestart(message)
  }

  private scheduleRestart(message: string): void {
    this.failures++
    this.cancelRestart()
    this.setHealth('restarting', 'Backend reconnecting', message)
    this.restartTimer = setTimeout(() => {
      this.restartTimer = undefined
      this.spawnNow()
    }, this.options.restartDelayMs)
  }
  private cancelRestart(): void {
    clearTimeout(this.restartTimer)
    this.restartTimer = undefined
  }

  private async checkHealth(): Promise<void> {
    const { child, client } = this
    if (!child || !client || this.probing) return
    this.probing = true
    try {
      const answer = (await this.probe(client)) as { ok?: unknown; appVersion?: unknown } | null
      if (answer === null) throw new Error('health_check answered without a result')
      if (child !== this.child) return
      this.answered = this.generation
      const wanted = this.options.requiredVersion
      if (answer.ok !== true) return
      if (wanted !== undefined && answer.appVersion !== wanted) {
        const found = typeof answer.appVersion === 'string' ? answer.appVersion : 'unknown'
        const message = `Orvo ${wanted} requires a matching backend; found ${found}. Reinstall Orvo.`
        console.error('[sidecar]', message)
        this.setHealth('unresponsive', 'Backend version mismatch', message)
        await this.terminate(message)
        return
      }
      this.failures = 0
      this.setHealth('ready', 'Backend ready', null)
    } catch (error) {
      if (child !== this.child) return
      const { message } = error as Error
      this.setHealth('unresponsive', 'Backend health check timed out', message)
      await this.terminate(STOPPED_RESPONDING)
      if (!this.stopping && !this.child && this.health.status === 'unresponsive')
        this.scheduleRestart(message)
    } finally {
      this.probing = false
    }
  }

  /**
   * Checks the backend's health. If the timeout fired late, the host itself was blocked, so the check is repeated. It is also
   * repeated as long as the backend waits for a disk: a new one would wait for it, too, and all terminals would be lost. The person is
   * told after a while, and can start Orvo again. A backend that was healthy before is also checked again.
   */
  private async probe(client: SidecarRpcClient, triesLeft = MORE_TRIES, waits = 0): Promise<unknown> {
    const { pingTimeoutMs, startTimeoutMs } = this.options
    const wasWell = this.answered === this.generation
    const timeoutMs = wasWell ? pingTimeoutMs : startTimeoutMs
    const asked = performance.now()
    try {
      return await client.invoke('health_check', null, { timeoutMs })
    } catch (error) {
      const late = performance.now() - asked - timeoutMs > timeoutMs / 4
      const isWaiting = waitsForDisk(this.child?.pid)
      const isHeldUp = late || isWaiting
      const isAskedAgain = isHeldUp || (wasWell && triesLeft > 0)
      if (!isAskedAgain || client !== this.client) throw error
      if (isWaiting && waits === MORE_TRIES) this.setHealth('unresponsive', 'Backend waits for a disk', null)
      return this.probe(client, isHeldUp ? triesLeft : triesLeft - 1, waits + Number(isWaiting))
    }
  }

  private terminate(failure?: string): Promise<void> {
    const { child, client } = this
    if (!child) return this.exit
    this.child = null
    this.client = null
    clearInterval(this.pingTimer)
    if (failure) client?.failAllPending(new BackendUnavailableError(this.getHealth(), failure))
    const { exitTimeoutMs, savingTimeoutMs } = this.options
    this.exit = waitForChildExit(child, failure ? exitTimeoutMs : savingTimeoutMs)
    child.stdin?.end()
    // On Windows a signal kills the process before it can save; there closing its input ends it.
    if (process.platform !== 'win32') child.kill('SIGTERM')
    return this.exit
  }

  private setHealth(status: BackendHealthStatus, reason: string | null, lastError: string | null): void {
    const { generation, failures: restartCount } = this
    this.health = { status, generation, restartCount, reason, lastError, changedAt: Date.now() }
    for (const listener of this.listeners) listener(this.getHealth())
  }
}
