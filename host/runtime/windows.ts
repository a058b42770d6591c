import { isBrowserCommand, swallowBrowserKeys } from './browser/browser-keys.ts'
import type { BrowserPipe } from './browser/browser-pipe.ts'
import { guardKeys } from './frame-keys.ts'
import { teachManners } from './page-manners.ts'
import { openPageTransport } from './page-transport.ts'
import { PageZoom } from './page-zoom.ts'
import { BUS_HOST, schemeOrigin } from './private-addresses.ts'
import { ZOOM_PATH } from './shell-server.ts'
import type { Initiator } from './types.ts'
import { type Answer, BINDING, BrowserWindow } from './window.ts'

const WINDOW_MS = 30_000

export interface Target {
  targetId: string
  type: string
  url: string
  /** The page that opened it, if one did. */
  openerId?: string
}

/** Knows what is open in the browser, and makes windows of our own out of those that show our page. */
export class Windows {
  private readonly targets = new Map<string, Target>()
  private readonly open = new Map<string, BrowserWindow>()
  /** Windows that show our page: all that were ever seen, and those that nobody has asked for yet. */
  private readonly ours = new Set<string>()
  private readonly found: Target[] = []
  private wanted: ((target: Target) => void)[] = []
  private started = false
  private readonly zoom: PageZoom

  constructor(
    private readonly pipe: BrowserPipe,
    private readonly pageOrigin: string,
    private readonly answers: ReadonlyMap<string, Answer>,
    private readonly isInGuest: () => Promise<boolean>,
  ) {
    const { root } = pipe
    this.zoom = new PageZoom(pipe, pageOrigin)
    root.on('Target.targetCreated', ({ targetInfo }) => this.meet(targetInfo as Target))
    root.on('Target.targetInfoChanged', ({ targetInfo }) => this.meet(targetInfo as Target))
    root.on('Target.targetDestroyed', params => {
      const targetId = String(params.targetId)
      this.targets.delete(targetId)
      this.open.get(targetId)?.markGone()
      this.open.delete(targetId)
    })
    void pipe.exited.then(() => this.open.forEach(window => window.markGone()))
  }

  private meet(target: Target): void {
    const { targetId, type, url } = target
    const known = this.targets.get(targetId)
    // The browser forgets it when that page goes.
    if (known?.openerId) target.openerId ??= known.openerId
    this.targets.set(targetId, target)
    if (this.ours.has(targetId) || url === `${this.pageOrigin}${ZOOM_PATH}`) return
    if ((type === 'app' || type === 'page') && `${url}/`.startsWith(`${this.pageOrigin}/`)) {
      this.ours.add(targetId)
      const want = this.wanted.shift()
      if (want) want(target)
      else if (this.started) this.pipe.root.post('Target.closeTarget', { targetId })
      else this.found.push(target)
    } else if (this.started && type === 'page' && known?.url !== url) this.closeStray(target)
  }

  /** A window that the browser opened by itself: its address belongs into the person's own browser. */
  private closeStray({ targetId, url }: Target): void {
    if (!/^(https?|file|chrome):/.test(url)) return
    this.pipe.root.post('Target.closeTarget', { targetId })
    if (/^https?:/.test(url)) this.front()?.events.emit('openUrl', url)
  }

  /** The next window with our page that isn't in use. */
  next(): Promise<Target> {
    const target = this.found.shift()
    if (target) return Promise.resolve(target)
    const coming = new Promise<Target>((resolve, reject) => {
      const take = (found: Target) => {
        clearTimeout(timer)
        resolve(found)
      }
      const giveUp = () => {
        this.wanted = this.wanted.filter(other => other !== take)
        reject(new Error('The browser did not open the window.'))
      }
      const timer = setTimeout(giveUp, WINDOW_MS)
      void this.pipe.exited.then(giveUp)
      this.wanted.push(take)
    })
    // Whoever asked may have failed for another reason meanwhile.
    coming.catch(() => {})
    return coming
  }

  /** Puts the bridge into a window whose page is still held back until `release`. */
  async adopt(
    target: Target,
    name: string,
    preload: string,
    scheme: 'light' | 'dark' | null,
    release: () => void,
  ): Promise<BrowserWindow> {
    const { targetId } = target
    const session = await this.pipe.attach(targetId)
    const window = new BrowserWindow(
      name,
      targetId,
      session,
      this.pipe,
      this.pageOrigin,
      this.answers,
      this.zoom,
    )
    this.open.set(targetId, window)
    const source = `(() => {
      const post = window.${BINDING}; delete window.${BINDING}
      if (window !== top || location.origin !== ${JSON.stringify(this.pageOrigin)} || !post) return
      const transport = (${String(openPageTransport)})(post, 'https://${BUS_HOST}/')
      ;(${String(teachManners)})(transport.send)
      ;(${String(swallowBrowserKeys)})(${String(isBrowserCommand)})
      ${preload}
    })()`
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING }),
      // Its first frame is in the right colours already.
      window.emulate({ scheme }),
      // The document may have begun; what comes twice finds nothing left to do. All before it has been done by then, and
      // the rest is, before the page has a frame of its own or something to show.
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }).then(release),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Inspector.enable'),
      guardKeys(this.pipe, session, { topFrame: false, focusMoved: () => this.readFocus() }),
    ])
    return window
  }

  /** From now on the browser opens no window without us; what it opened to begin with goes. */
  closeOthers(): void {
    this.started = true
    for (const { targetId, type, url } of this.targets.values())
      if (type === 'page' && !this.ours.has(targetId) && url.startsWith('chrome:'))
        this.pipe.root.post('Target.closeTarget', { targetId })
  }

  /** The focus has moved in one of the windows or embedded pages, or between them. */
  readFocus(): void {
    for (const window of this.open.values()) window.readFocus(this.isInGuest).catch(() => {})
  }
  byFrame(frame: string): BrowserWindow | undefined {
    return this.open.get(frame)
  }
  /** Who asks, by the browser's name of the frame. Small frames within a page have no target of their own. */
  initiatorOf(frame: string): Initiator {
    if (this.open.has(frame)) return { kind: 'window', origin: 'app://bundle' }
    const target = this.targets.get(frame)
    const origin = schemeOrigin(target?.url ?? '', this.pageOrigin)
    // What a page opened is none of our own frames, which are empty too before their first address.
    if (target?.openerId) return { kind: 'guest', origin: origin.startsWith('about:') ? 'null' : origin }
    const kind = target?.type === 'webview' ? 'guest' : target?.type === 'iframe' ? 'frame' : 'unknown'
    return { kind, origin }
  }
  /** The one in front, where a dialog belongs. */
  front(): BrowserWindow | undefined {
    const windows = [...this.open.values()]
    return windows.find(({ focused }) => focused) ?? windows[0]
  }
}
