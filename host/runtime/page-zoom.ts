import { toErrorMessage } from '@shared/errors.ts'
import type { BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import { ZOOM_PATH } from './shell-server.ts'

/** The browser's PDF viewer is the only page that may set the zoom of others. Its style sheet is enough to run in its context. */
const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.css'
/** The helper window is kept for a moment, as the next zoom step then applies at once. */
const HELPER_REST_MS = 2000
const PATIENCE_MS = 3000
/** Stops after repeated failures: a busy machine is too slow only once, an unsupported browser fails every time. */
const MAX_FAILURES = 2

interface Helper {
  targetId: string
  address: string
}

/**
 * Sets the browser's own zoom, so that measurements in the page match what is displayed. It applies to an origin, and so to all
 * our windows. The browser shows a bubble in the window of the zoomed page, so a minimized helper window is used.
 */
export class PageZoom {
  private viewer: Promise<BrowserSession> | null = null
  private helper: Promise<Helper> | null = null
  private rest: NodeJS.Timeout | undefined
  private wanted = 0
  private running: Promise<void> | null = null
  private failures = 0

  constructor(
    private readonly pipe: BrowserPipe,
    private readonly pageOrigin: string,
  ) {}

  /** Applies the latest factor and skips intermediate ones. */
  async set(page: BrowserSession, factor: number): Promise<void> {
    this.wanted = factor
    this.running ??= this.run(page).finally(() => (this.running = null))
    await this.running
  }

  private async run(page: BrowserSession): Promise<void> {
    for (let done = 0; done !== this.wanted;) {
      done = this.wanted
      // The profile stores the zoom, so usually there is nothing to do at start.
      if (!this.failures && Math.abs((await currentZoom(page)) - done) < 0.005) continue
      const isZoomed = this.failures < MAX_FAILURES && (await this.tryApply(done))
      if (isZoomed && !this.failures) continue
      // Fallback with CSS: the size is right, but measurements in the page are off.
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
          // Fails while the helper is loading, or if an earlier one is just being closed.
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
