import { formatsLanguage } from '@system/person-environment.ts'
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
  /** The page that opened this target, if any. */
  openerId?: string
}

/** Tracks the browser's targets and creates `BrowserWindow`s for those that show our page. */
export class Windows {
  private readonly targets = new Map<string, Target>()
  private readonly open = new Map<string, BrowserWindow>()
  /** `ours`: all windows that ever showed our page. `found`: those that aren't used yet. */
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
    // The known value is kept, because the browser drops this field when the opener closes.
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

  /** Closes a window that the browser opened on its own, and opens its URL in the default browser. */
  private closeStray({ targetId, url }: Target): void {
    // The preview for printing is a page of the browser's own, which is shown in our window.
    if (!/^(https?|file|chrome):/.test(url) || url.startsWith('chrome://print/')) return
    this.pipe.root.post('Target.closeTarget', { targetId })
    if (/^https?:/.test(url)) this.front()?.events.emit('openUrl', url)
  }

  /** The next unused window with our page. */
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
    // The caller may have failed already and no longer wait for this promise. Its rejection must not count as unhandled then.
    coming.catch(() => {})
    return coming
  }

  /** Installs the bridge in a window, whose page is held back until `release`. */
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
    // Without this, dates would be written as in the browser's own language. Debian's Chromium has only English, unless a further
    // package is installed. The browser refuses it for a second window of the same process, which has the language already.
    const locale = formatsLanguage()
    if (locale) session.post('Emulation.setLocaleOverride', { locale })
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING }),
      // The colour scheme is set now, so that the first frame already has it.
      window.emulate({ scheme }),
      // The document may have started already, so the script also runs immediately; a second run does nothing. The browser
      // handles these messages in order, so everything is set up before the page renders.
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }).then(release),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Inspector.enable'),
      guardKeys(this.pipe, session, { topFrame: false, focusMoved: () => this.readFocus() }),
    ])
    return window
  }

  /** From now on unexpected windows are closed, including those that the browser opened at start. */
  closeOthers(): void {
    this.started = true
    for (const { targetId, type, url } of this.targets.values())
      if (type === 'page' && !this.ours.has(targetId) && url.startsWith('chrome:'))
        this.pipe.root.post('Target.closeTarget', { targetId })
  }

  /** Reads again which window has the focus. Called when it has moved within or between windows and embedded pages. */
  readFocus(): void {
    for (const window of this.open.values()) window.readFocus(this.isInGuest).catch(() => {})
  }
  byFrame(frame: string): BrowserWindow | undefined {
    return this.open.get(frame)
  }
  /** The sender of a request, by frame id. Small nested frames have no target of their own. */
  initiatorOf(frame: string): Initiator {
    if (this.open.has(frame)) return { kind: 'window', origin: 'app://bundle' }
    const target = this.targets.get(frame)
    const origin = schemeOrigin(target?.url ?? '', this.pageOrigin)
    // A popup isn't one of our frames, although it may also start with an empty URL.
    if (target?.openerId) return { kind: 'guest', origin: origin.startsWith('about:') ? 'null' : origin }
    const kind = target?.type === 'webview' ? 'guest' : target?.type === 'iframe' ? 'frame' : 'unknown'
    return { kind, origin }
  }
  /** The active window, in which dialogs should open. */
  front(): BrowserWindow | undefined {
    const windows = [...this.open.values()]
    return windows.find(({ focused }) => focused) ?? windows[0]
  }
}
