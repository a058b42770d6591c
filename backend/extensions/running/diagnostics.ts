/*
 * Keeps log lines and times of failures for each installation, in memory alone, and announces new
 * lines through the given callback. A failure is also written as a log line, so it takes the same
 * path to the page. Records come into being on first use, even when they are just read.
 */
import type { ExtensionLogEntry } from '@shared/extensions/installed.ts'

const MAX_ENTRIES = 500
const MAX_MESSAGE = 2000
const RECENT_MS = 10 * 60_000
const TELL_MS = 250

interface Own {
  /**
   * Oldest first; read() turns them round.
   */
  logs: ExtensionLogEntry[]
  failedAt: number[]
  /**
   * Times of the failures in which the extension was ended. They are apart from failedAt so that
   * forgive() can clear them while the shown failure count stays.
   */
  endedAt: number[]
}

export class Diagnostics {
  private readonly known = new Map<string, Own>()
  private readonly untold = new Set<string>()
  /**
   * Counted across all installations and not reset by forget(), so an id isn't used twice by one
   * instance.
   */
  private lastId = 0

  constructor(private readonly tell: (installationId: string) => void) {}

  log(installationId: string, level: string, message: string): void {
    const own = this.of(installationId)
    own.logs.push({ id: String(++this.lastId), level, message: message.slice(0, MAX_MESSAGE) })
    if (own.logs.length > MAX_ENTRIES) own.logs.splice(0, own.logs.length - MAX_ENTRIES)
    this.tellSoon(installationId)
  }
  /** Records a failure of an extension. Returns how often it had to be killed lately. */
  failed(installationId: string, message: string, wasEnded: boolean): number {
    const own = this.of(installationId)
    const now = Date.now()
    // Dropping old times here keeps the list from growing without end.
    own.failedAt = [...own.failedAt.filter(at => now - at < RECENT_MS), now]
    own.endedAt = own.endedAt.filter(at => now - at < RECENT_MS)
    if (wasEnded) own.endedAt.push(now)
    this.log(installationId, 'error', message)
    return own.endedAt.length
  }
  read(installationId: string): { logs: ExtensionLogEntry[]; failureCount: number } {
    // The times are filtered again here, because they also grow old while no new failure comes.
    const { failedAt, logs } = this.of(installationId)
    const now = Date.now()
    return {
      logs: logs.toReversed(),
      failureCount: failedAt.filter(at => now - at < RECENT_MS).length,
    }
  }
  forget(installationId: string): void {
    this.known.delete(installationId)
  }
  forgive(installationId: string): void {
    this.of(installationId).endedAt = []
  }

  private of(installationId: string): Own {
    let own = this.known.get(installationId)
    if (!own) this.known.set(installationId, (own = { logs: [], failedAt: [], endedAt: [] }))
    return own
  }
  /** Tells the page about new lines a little later. Several are sent together, because an extension may write many. */
  private tellSoon(installationId: string): void {
    // A line that comes while a timer is pending is covered by it, so steady logging tells about
    // once per 250 ms and isn't postponed for ever.
    if (this.untold.has(installationId)) return
    this.untold.add(installationId)
    // The mark is removed before telling, so a line logged during the callback gets a timer of its
    // own. The timer doesn't keep the process alive.
    setTimeout(() => {
      this.untold.delete(installationId)
      this.tell(installationId)
    }, TELL_MS).unref()
  }
}
