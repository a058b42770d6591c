/*
 * Runs the schedules of active extensions, with one timer for each. `follow` compares the wanted
 * schedules with the timers, plans those that are new and clears the rest. When a timer fires, the
 * extension runs, the result is stored, and the next run is planned from it. The times of the last
 * runs are in the database, so intervals go on after a restart.
 */
import type { ExtensionSchedule } from '@shared/extensions/installed.ts'
import type { Backend } from '../../service.ts'
import type { ActiveExtension } from '../installations/stored-extension.ts'

const KIND = 'extension-runs'
/** How long after the start a scheduled run begins at the earliest, so that other work comes first. */
const FIRST_MS = 10_000

type Runs = Record<string, { lastRunAt: number; lastOutcome: 'ok' | 'error' | 'cancelled' }>

interface Timer {
  timer: NodeJS.Timeout
  /**
   * Stays in the past while the run is under way, because the entry is replaced only afterwards.
   */
  dueAt: number
}

export class Schedules {
  private readonly timers = new Map<string, Timer>()

  constructor(
    private readonly backend: Pick<Backend, 'database'>,
    private readonly run: (installationId: string, scheduleId: string) => Promise<unknown>,
    private readonly tell: (installationId: string) => void,
  ) {}

  /**
   * Needs the full list each time, because schedules missing from it are stopped.
   */
  follow(extensions: readonly ActiveExtension[]): void {
    const wanted = new Set<string>()
    for (const { active, installationId } of extensions)
      for (const { id, intervalSeconds } of active.manifest.permissions.schedules) {
        // The interval is part of the key, so changing it ends the old timer and plans a new one.
        const key = JSON.stringify([installationId, id, intervalSeconds])
        wanted.add(key)
        if (!this.timers.has(key)) this.plan(key, installationId, id, intervalSeconds * 1000)
      }
    for (const [key, { timer }] of this.timers)
      if (!wanted.has(key)) {
        clearTimeout(timer)
        this.timers.delete(key)
      }
  }
  read({ active, installationId }: ActiveExtension): ExtensionSchedule[] {
    const runs = this.runsOf(installationId)
    return active.manifest.permissions.schedules.map(({ id, intervalSeconds }) => ({
      id,
      ...(runs[id] ?? { lastRunAt: null }),
      nextDueAt: this.timers.get(JSON.stringify([installationId, id, intervalSeconds]))?.dueAt ?? null,
    }))
  }
  forget(installationId: string): void {
    this.backend.database.documents.delete(KIND, installationId)
  }
  close(): void {
    // Clears all timers. A run under way goes on, but its result isn't stored and no other
    // follows.
    this.follow([])
  }

  private runsOf(installationId: string): Runs {
    return this.backend.database.documents.get<Runs>(KIND, installationId) ?? {}
  }
  /**
   * With an interval of an hour and a last run 50 minutes ago, the wait is 10 minutes. If the run
   * is overdue or there was none, it is 10 seconds, or the interval if that is shorter.
   */
  private plan(key: string, installationId: string, id: string, intervalMs: number): void {
    const lastRunAt = this.runsOf(installationId)[id]?.lastRunAt ?? 0
    // The waiting time is limited. If the computer's clock was set back, the next run would otherwise be far in the future.
    const wait = Math.min(intervalMs, Math.max(FIRST_MS, lastRunAt + intervalMs - Date.now()))
    const timer = setTimeout(() => void this.runOnce(key, installationId, id, intervalMs), wait)
    // `unref` lets the process exit while the timer is still waiting.
    this.timers.set(key, { timer: timer.unref(), dueAt: Date.now() + wait })
  }
  private async runOnce(key: string, installationId: string, id: string, intervalMs: number): Promise<void> {
    // Compared by identity: if the schedule was stopped and planned again during the run, the
    // entry is another one, and this run must not plan a second timer.
    const own = this.timers.get(key)
    const isPlanned = () => this.timers.get(key) === own
    const lastRunAt = Date.now()
    const lastOutcome = await this.run(installationId, id).then(
      () => 'ok' as const,
      () => (isPlanned() ? ('error' as const) : ('cancelled' as const)),
    )
    // The schedule was paused or removed while it ran, so the result isn't stored.
    if (!isPlanned()) return
    // Read again after the run, to keep what other schedules of this installation have stored
    // meanwhile.
    this.backend.database.documents.put(KIND, installationId, {
      ...this.runsOf(installationId),
      [id]: { lastRunAt, lastOutcome },
    })
    // Has to follow the write, because `plan` reads the time of the last run from the database.
    this.plan(key, installationId, id, intervalMs)
    this.tell(installationId)
  }
}
