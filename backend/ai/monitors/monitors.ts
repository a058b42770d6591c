import { randomUUID } from 'node:crypto'
import type { AiMonitor, MonitorSource, MonitorWake } from '@shared/ai/monitors.ts'
import { findDueRun } from '@shared/automations/cron-schedule.ts'
import { validateCronExpression } from '@shared/automations/cron-syntax.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Backend } from '../../service.ts'
import type { Documents } from '../../storage/documents.ts'

const KIND = 'monitor'
const TICK_MS = 1000
const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const MAX_DAYS = 30
const MAX_ACTIVE = 20
/** How long finished monitors stay in the list. */
const KEEP_MS = DAY_MS
/** A monitor that fires more often than this within WAKES_MS is paused. Its agent may cause the event itself when it is woken. */
const MAX_WAKES = 10
const WAKES_MS = 5 * MINUTE_MS

/** Tells if an active monitor waits for something. Reads the database, for services that have no `Monitors` instance. */
export const isMonitored = (documents: Documents, fits: (source: MonitorSource) => boolean): boolean =>
  documents.list<AiMonitor>(KIND).some(({ source, status }) => status === 'active' && fits(source))

/** A monitor as it is stored, with the time at which it fires, if that is known. */
type Stored = AiMonitor & { dueAtMs?: number; wakesAtMs?: number[] }
export interface NewMonitor {
  label: string
  source: MonitorSource
  condition?: string | null
  repeat: AiMonitor['repeat']
  expiresInMs?: number
  wakeOnExpiry: boolean
}

function dueTime(source: MonitorSource, now: number): number | undefined {
  if (source.type !== 'time') return undefined
  if (source.cron) {
    const wrong = validateCronExpression(source.cron)
    if (wrong) throw new Error(wrong)
    return undefined
  }
  const due = source.atMs ?? (source.delayMs === undefined ? undefined : now + source.delayMs)
  if (due === undefined) throw new Error('Say when: with atMs, delayMs or cron.')
  return due
}

function isShown({ expiresAtMs, lastFiredAtMs, status }: Stored, now: number): boolean {
  return status === 'active' || now <= Math.max(expiresAtMs, lastFiredAtMs ?? 0) + KEEP_MS
}

/** Monitors wake an agent when something happens that it waits for. Agents set them themselves. */
export class Monitors {
  private loaded: Map<string, Stored> | undefined
  /** Timer that runs as long as any monitor is active. */
  private timer: NodeJS.Timeout | undefined
  /** When schedules were last checked. They are checked once a minute. */
  private checkedAt = 0

  constructor(
    private readonly backend: Backend,
    private readonly wake: (threadId: string, wake: MonitorWake) => void,
    /** Returns the person's setting for monitors. While it is off, none fires. */
    private readonly isAllowed: () => boolean,
  ) {
    this.follow()
  }
  private follow(): void {
    if (this.timer) return
    this.timer = setInterval(() => this.tick(Date.now()), TICK_MS).unref()
  }
  private get all(): Map<string, Stored> {
    return (this.loaded ??= new Map(
      this.backend.database.documents.list<Stored>(KIND).map(monitor => [monitor.id, monitor]),
    ))
  }
  close(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  list(): AiMonitor[] {
    const now = Date.now()
    const shown = [...this.all.values()].filter(monitor => isShown(monitor, now))
    return shown.map(({ dueAtMs: _, wakesAtMs: __, ...monitor }) => monitor)
  }
  create(ownerThreadId: string, { expiresInMs = DAY_MS, ...given }: NewMonitor): AiMonitor {
    const active = this.active().filter(known => known.ownerThreadId === ownerThreadId)
    if (active.length >= MAX_ACTIVE) throw new Error('This thread has too many monitors. Cancel some first.')
    const now = Date.now()
    const dueAtMs = dueTime(given.source, now)
    const monitor: Stored = {
      ...given,
      id: randomUUID(),
      status: 'active',
      ownerThreadId,
      createdAtMs: now,
      fires: 0,
      expiresAtMs: Math.max(now + Math.min(expiresInMs, MAX_DAYS * DAY_MS), (dueAtMs ?? 0) + MINUTE_MS),
      ...(dueAtMs !== undefined && { dueAtMs }),
    }
    this.put(monitor)
    return monitor
  }
  cancel(id: string, ownerThreadId?: string): void {
    const monitor = this.all.get(id)
    if (!monitor || (ownerThreadId && monitor.ownerThreadId !== ownerThreadId))
      throw new Error('This monitor no longer exists.')
    if (monitor.status === 'active') this.put({ ...monitor, status: 'cancelled' })
  }
  forget(threadId: string): void {
    for (const monitor of this.all.values()) if (monitor.ownerThreadId === threadId) this.drop(monitor.id)
  }

  private active(): Stored[] {
    return [...this.all.values()].filter(({ status }) => status === 'active')
  }
  private put(monitor: Stored): void {
    this.all.set(monitor.id, monitor)
    this.backend.database.documents.put(KIND, monitor.id, monitor)
    this.follow()
    this.tell()
  }
  private drop(id: string): void {
    this.all.delete(id)
    this.backend.database.documents.delete(KIND, id)
    this.tell()
  }
  private tell(): void {
    this.backend.emit('monitors:changed', { monitors: this.list() })
  }

  private tick(now: number): void {
    for (const monitor of this.all.values()) if (!isShown(monitor, now)) this.drop(monitor.id)
    const active = this.active()
    if (!active.length) return this.close()
    const before = this.checkedAt
    const isNewMinute = Math.floor(now / MINUTE_MS) !== Math.floor(before / MINUTE_MS)
    if (isNewMinute) this.checkedAt = now
    const isAllowed = this.isAllowed()
    for (const monitor of active) {
      // Skips this monitor if an earlier one, firing in the same loop, has changed or removed it.
      if (this.all.get(monitor.id) !== monitor) continue
      const { createdAtMs, dueAtMs, expiresAtMs, lastFiredAtMs, source } = monitor
      let due = dueAtMs
      if (isNewMinute && source.type === 'time' && source.cron) {
        // If the clock was set back, the last wake lies in the future. Each check then begins where the previous one ended.
        const last = lastFiredAtMs ?? createdAtMs
        const since = last < now ? last : before
        due = findDueRun(source.cron, since, Math.min(now, expiresAtMs))?.getTime()
      }
      if (isAllowed && due !== undefined && now >= due)
        this.fire(monitor, { late: now - due > MINUTE_MS }, now)
      else if (now > expiresAtMs) {
        this.put({ ...monitor, status: 'expired' })
        if (monitor.wakeOnExpiry && isAllowed) this.tellOwner(monitor, 'expired', {})
      }
    }
  }
  private fire(monitor: Stored, payload: Record<string, unknown>, now: number): void {
    const { repeat, source } = monitor
    const fires = monitor.fires + 1
    const wakesAtMs = [...(monitor.wakesAtMs ?? []).filter(at => at > now - WAKES_MS), now]
    const isOver = repeat.type === 'once' || (repeat.maxFires !== undefined && fires >= repeat.maxFires)
    const isTooMuch = wakesAtMs.length > MAX_WAKES
    const again = source.type === 'time' && source.delayMs !== undefined ? now + source.delayMs : undefined
    const { dueAtMs: _, ...rest } = monitor
    const next: Stored = {
      ...rest,
      fires,
      wakesAtMs,
      lastFiredAtMs: now,
      status: isTooMuch ? 'paused' : isOver || (source.type === 'time' && source.atMs) ? 'fired' : 'active',
      ...(again !== undefined && { dueAtMs: again }),
    }
    this.put(next)
    if (isTooMuch) this.tellOwner(next, 'paused', { ...payload, count: wakesAtMs.length })
    else this.tellOwner(next, 'fired', payload)
  }
  private tellOwner(monitor: Stored, kind: MonitorWake['kind'], payload: Record<string, unknown>): void {
    const { id: monitorId, label, source, condition, status, fires, expiresAtMs, repeat } = monitor
    const { maxFires } = repeat
    const wake = { kind, monitorId, label, source, condition, payload, status, fires, expiresAtMs }
    try {
      this.wake(monitor.ownerThreadId, { ...wake, ...(maxFires !== undefined && { maxFires }) })
    } catch (error) {
      // Throws the error outside of the caller's loop, so that the remaining monitors still fire.
      setImmediate(() => {
        throw error
      })
    }
  }

  /** Reports an event to the active monitors. Those for which `tell` returns a payload fire. */
  notice(tell: (source: MonitorSource, monitor: AiMonitor) => Record<string, unknown> | null): void {
    const active = this.active()
    if (!active.length || !this.isAllowed()) return
    for (const monitor of active) {
      // Skips this monitor if it was changed meanwhile. Firing an earlier one wakes a thread, and that is an event too, which may
      // have come here first.
      if (this.all.get(monitor.id) !== monitor) continue
      try {
        const payload = tell(monitor.source, monitor)
        if (payload) this.fire(monitor, payload, Date.now())
      } catch (error) {
        this.put({ ...monitor, status: 'failed' })
        this.tellOwner(monitor, 'failed', { error: toErrorMessage(error) })
      }
    }
  }
  /**
   * Tells if any active monitor waits for something. Called for every piece of terminal output, so it has to be fast and builds
   * no list.
   */
  isAwaited(fits: (source: MonitorSource) => boolean): boolean {
    for (const { source, status } of this.all.values()) if (status === 'active' && fits(source)) return true
    return false
  }
}
