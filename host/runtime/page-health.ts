import type { BrowserSession } from './browser/browser-pipe.ts'
import { notifyDesktop } from './desktop/desktop-notice.ts'

/** How long a page may take to show that it still runs. */
const HUNG_MS = 3000
/** A page that crashes more often than this within a minute is given a rest. */
const RECOVERIES = 3
const RECOVERY_REST_MS = 30_000
const LOOK_MS = 10_000
/** A page is given up when none of so many questions in a row was answered: a busy machine makes pages slow too. */
const QUESTIONS = 3

/** Brings a page back that has crashed or hangs. Its buttons hang with it, so nobody could close the window either. */
export class PageHealth {
  private crashes: number[] = []
  private unanswered = 0

  constructor(
    private readonly session: BrowserSession,
    /** Whoever debugs a page may stop it for as long as they like. */
    private readonly isDebugged: () => boolean,
  ) {
    session.on('Inspector.targetCrashed', () => this.recover())
  }

  watch(): () => void {
    const timer = setInterval(() => this.look(), LOOK_MS)
    timer.unref()
    return () => clearInterval(timer)
  }
  private look(): void {
    if (this.isDebugged()) this.unanswered = 0
    if (this.unanswered === QUESTIONS) {
      this.unanswered = 0
      console.error('[window] the page hangs')
      this.session.post('Page.crash')
      return
    }
    this.unanswered++
    // However late: it lives.
    void this.ask().then(() => (this.unanswered = 0))
  }

  private ask(): Promise<void> {
    return this.session.send('Runtime.evaluate', { expression: '1' }).then(
      () => {},
      // Gone, or just loading: that is no hanging.
      () => {},
    )
  }
  private answers(patienceMs: number): Promise<boolean> {
    return Promise.race([
      this.ask().then(() => true),
      new Promise<false>(resolve => setTimeout(resolve, patienceMs, false).unref()),
    ])
  }

  async reload({ force = false }: { force?: boolean } = {}): Promise<void> {
    if (await this.answers(HUNG_MS)) await this.session.send('Page.reload', { ignoreCache: force })
    // A hung page can't be left in any other way; after the crash it is loaded again.
    else this.session.post('Page.crash')
  }

  private recover(): void {
    const now = Date.now()
    this.crashes = [...this.crashes.filter(at => now - at < 60_000), now]
    if (this.crashes.length <= RECOVERIES) {
      console.error('[window] the page crashed and is loaded again')
      this.session.post('Page.reload')
      return
    }
    console.error('[window] the page keeps crashing; it is loaded again in a while')
    void notifyDesktop('The window keeps crashing. It is loaded again in half a minute; what runs goes on.')
    setTimeout(() => this.session.post('Page.reload'), RECOVERY_REST_MS).unref()
  }
}
