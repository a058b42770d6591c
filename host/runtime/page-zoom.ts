import { toErrorMessage } from '@shared/errors.ts'
import type { BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import { ZOOM_PATH } from './shell-server.ts'

/** The browser's own viewer of documents, the one page that may zoom every other. Its style sheet is enough of it. */
const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.css'
/** Between two steps the helper stays, so that the second acts at once. */
const HELPER_REST_MS = 2000
const PATIENCE_MS = 3000
/** A busy machine may be too slow once; a browser that can't do it fails each time. */
const MAX_FAILURES = 2

interface Helper {
  targetId: string
  address: string
}

/**
 * The true zoom of a browser: everything that the page measures fits what is drawn. It goes by origin, so all our windows
 * have the same. The browser shows a bubble in the window whose page is named, thus a minimised one is.
 */
export class PageZoom {
  private viewer: Promise<BrowserSession> | null = null
  private helper: Promise<Helper> | null = null
  private rest: NodeJS.Timeout | undefined
  private wanted = 0
  private running: Promise<void> | null = null
  /** In a row. */
  private failures = 0

  constructor(
    private readonly pipe: BrowserPipe,
    private readonly pageOrigin: string,
  ) {}

  /** The newest wish holds: whoever turns a wheel doesn't wait for the steps between. */
  async set(page: BrowserSession, factor: number): Promise<void> {
    this.wanted = factor
    this.running ??= this.run(page).finally(() => (this.running = null))
    await this.running
  }

  private async run(page: BrowserSession): Promise<void> {
    for (let done = 0; done !== this.wanted;) {
      done = this.wanted
      // The profile keeps the zoom, so that a start has nothing to do.
      if (!this.failures && Math.abs((await currentZoom(page)) - done) < 0.005) continue
      const isZoomed = this.failures < MAX_FAILURES && (await this.tryApply(done))
      if (isZoomed && !this.failures) continue
      // Measured lengths are wrong without it, but what is drawn is as large as wished.
      const drawn = isZoomed ? '' : done / (await currentZoom(page))
      if (isZoomed) this.failures = 0
      await page.send('Runtime.evaluate', { expression: `document.documentElement.style.zoom = '${drawn}'` })
    }
  }
  private async tryApply(factor: number): Promise<boolean> {
    try {
      await this.apply(factor)
      return true
    } catch (error) {
      console.error("[window] the browser can't zoom our pages:", toErrorMessage(error))
      this.failures++
      void this.viewer?.then(
        viewer => viewer.post('Page.close'),
        () => {},
      )
      this.viewer = null
      void this.closeHelper()
      return false
    }
  }

  private async apply(factor: number): Promise<void> {
    clearTimeout(this.rest)
    const [viewer, { address }] = await Promise.all([
      (this.viewer ??= this.openViewer()),
      (this.helper ??= this.openHelper()),
    ])
    const { result, exceptionDetails } = await viewer.send<{
      result: { value?: boolean }
      exceptionDetails?: unknown
    }>('Runtime.evaluate', {
      awaitPromise: true,
      returnByValue: true,
      expression: `(async () => {
        for (const end = Date.now() + ${PATIENCE_MS}; Date.now() < end;) {
          const tab = (await chrome.tabs.query({})).find(({ url, pendingUrl }) => (url || pendingUrl) === ${JSON.stringify(address)})
          // While it is still loading, it refuses; a former helper may be about to go.
          const zoom = tab && (await chrome.tabs.setZoom(tab.id, ${factor}).then(() => chrome.tabs.getZoom(tab.id)).catch(() => 0))
          if (zoom && Math.abs(zoom - ${factor}) < 0.005) return true
          await new Promise(next => setTimeout(next, 5))
        }
        return false
      })()`,
    })
    this.rest = setTimeout(() => void this.closeHelper(), HELPER_REST_MS)
    this.rest.unref()
    if (exceptionDetails || !result.value) throw new Error('Its viewer of documents is missing or may not.')
  }

  private async openViewer(): Promise<BrowserSession> {
    const { targetId } = await this.pipe.root.send<{ targetId: string }>('Target.createTarget', {
      url: 'about:blank',
      hidden: true,
      background: true,
    })
    const viewer = await this.pipe.attach(targetId)
    await viewer.send('Page.navigate', { url: VIEWER })
    return viewer
  }
  private async openHelper(): Promise<Helper> {
    const address = `${this.pageOrigin}${ZOOM_PATH}`
    const { targetId } = await this.pipe.root.send<{ targetId: string }>('Target.createTarget', {
      url: address,
      newWindow: true,
      windowState: 'minimized',
      background: true,
    })
    return { targetId, address }
  }
  private async closeHelper(): Promise<void> {
    const closing = this.helper
    this.helper = null
    const helper = await closing?.catch(() => null)
    if (helper) this.pipe.root.post('Target.closeTarget', { targetId: helper.targetId })
  }
}

async function currentZoom(session: BrowserSession): Promise<number> {
  const { cssVisualViewport } = await session.send<{ cssVisualViewport: { zoom?: number } }>(
    'Page.getLayoutMetrics',
  )
  return cssVisualViewport.zoom ?? 1
}
