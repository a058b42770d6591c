import type { BrowserSession } from './browser/browser-pipe.ts'
import { notifyDesktop } from './desktop/desktop-notice.ts'

/** How long a page may take to answer before a reload. */
const HUNG_MS = 3000
/** If a page crashes more often within a minute, the next reload is delayed. */
const RECOVERIES = 3
const RECOVERY_REST_MS = 30_000
const LOOK_MS = 10_000
/** Number of unanswered checks after which a page counts as hanging. Several, as a busy machine also slows down pages. */
const QUESTIONS = 3

async function ask(session: BrowserSession): Promise<void> {
  // If this fails, the page is gone or loading, so it isn't hanging.
  await session.send('Runtime.evaluate', { expression: '1' }).catch(() => {})
}
/** Whether a page answers within a few seconds. A page that hangs can only be loaded again after it was crashed. */
export function answers(session: BrowserSession): Promise<boolean> {
  return Promise.race([
    ask(session).then(() => true),
    new Promise<false>(resolve => setTimeout(resolve, HUNG_MS, false).unref()),
  ])
}

/**
 * Reloads the page of a window if it crashes or hangs. Otherwise the window could not even be closed, as the page draws its
 * buttons.
 */
export class PageHealth {
  private crashes: number[] = []
  private unanswered = 0

  constructor(
    private readonly session: BrowserSession,
    /** Whether the page is being debugged. A debugger may pause it for any time, so it doesn't count as hanging then. */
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
    // Even a late answer shows that the page isn't hanging.
    void ask(this.session).then(() => (this.unanswered = 0))
  }

  async reload({ force = false }: { force?: boolean } = {}): Promise<void> {
    if (await answers(this.session)) await this.session.send('Page.reload', { ignoreCache: force })
    // A hanging page can't be reloaded, so it is crashed; the crash reloads it.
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
