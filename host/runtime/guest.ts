import { EventEmitter } from 'node:events'
import type { BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import { guardKeys } from './frame-keys.ts'
import { isPrivate } from './private-addresses.ts'
import type { GuestCapture, GuestPage, GuestState, Off } from './types.ts'

/** The page starts each embedded page at an address that names its number and its store. */
export const GUEST_START = 'about:blank#g'
const CAPTURE_MS = 5000
/** How long an address may still be what the person has just asked for. */
const PRESS_MS = 1000
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }
const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
}

interface History {
  currentIndex: number
  entries: { id: number; url: string; title: string }[]
}

export class Guest implements GuestPage {
  readonly destroyed: Promise<void>
  markDestroyed!: () => void
  private readonly events = new EventEmitter()
  private crashed = false
  /** When a page of ours last got a click or a key. */
  private pressedAt = -Infinity
  private readonly current: GuestState = {
    url: '',
    title: '',
    loading: false,
    canGoBack: false,
    canGoForward: false,
  }

  constructor(
    readonly id: number,
    readonly partition: string,
    private readonly targetId: string,
    private readonly session: BrowserSession,
    private readonly pipe: BrowserPipe,
  ) {
    this.destroyed = new Promise(resolve => (this.markDestroyed = resolve))
    const { events } = this
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === targetId) this.change({ loading: true })
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== targetId) return
      this.change({ loading: false })
      this.refresh()
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      const { id: frameId, unreachableUrl } = frame as { id: string; unreachableUrl?: string }
      if (frameId !== targetId) return
      this.crashed = false
      this.refresh()
      if (unreachableUrl) this.tellFailure(unreachableUrl).catch(() => {})
    })
    session.on('Page.navigatedWithinDocument', () => this.refresh())
    session.on('Page.windowOpen', ({ url, userGesture }) =>
      this.wantsToOpen(String(url), Boolean(userGesture)),
    )
    session.on('Inspector.targetCrashed', () => {
      this.crashed = true
      this.change({ loading: false })
      events.emit('gone', undefined)
    })
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      const texts = (args as { value?: unknown; description?: string }[]).map(
        ({ value, description }) => description ?? String(value),
      )
      const [frame] = (stackTrace as { callFrames: { url: string; lineNumber: number }[] })?.callFrames ?? []
      const source = frame?.url ? `${frame.url}:${frame.lineNumber + 1}` : undefined
      events.emit('console', { level: type, text: texts.join(' '), source })
    })
    session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      const { text, url, lineNumber, exception } = exceptionDetails as {
        text: string
        url?: string
        lineNumber: number
        exception?: { description?: string }
      }
      const source = url ? `${url}:${lineNumber + 1}` : undefined
      events.emit('console', { level: 'error', text: exception?.description ?? text, source })
    })
  }

  async start(): Promise<void> {
    await Promise.all([
      this.session.send('Inspector.enable'),
      guardKeys(this.pipe, this.session, {
        topFrame: true,
        unused: keys => this.events.emit('shortcut', keys),
        pressed: () => (this.pressedAt = performance.now()),
      }),
    ])
    await this.readHistory()
  }

  /** The browser's own word on who asked is good for longer than a click on a link takes. */
  wantsToOpen(url: string, userGesture = true): void {
    const isOurs = URL.canParse(this.current.url) && isPrivate(new URL(this.current.url))
    const pressed = !isOurs || performance.now() - this.pressedAt <= PRESS_MS
    this.events.emit('openUrl', { url, userGesture: userGesture && pressed })
  }
  /** The browser shows a page of its own in place of one that didn't load; the reason stands in it. */
  private async tellFailure(url: string): Promise<void> {
    const error = await this.evaluate('globalThis.loadTimeDataRaw?.errorCode').catch(() => undefined)
    this.events.emit('loadFailed', { url, error: typeof error === 'string' ? error : '' })
  }

  private change(changes: Partial<GuestState>): void {
    const entries = Object.entries(changes) as [keyof GuestState, unknown][]
    if (entries.every(([name, value]) => this.current[name] === value)) return
    Object.assign(this.current, changes)
    this.events.emit('state', this.state())
  }
  /** The browser's own list knows the address and the title a moment after it tells of them. */
  refresh(): void {
    this.readHistory().catch(() => {})
  }
  private async readHistory(): Promise<void> {
    const { currentIndex, entries } = await this.history()
    const entry = entries[currentIndex]
    this.change({
      url: entry?.url ?? '',
      title: entry?.title ?? '',
      canGoBack: currentIndex > 0,
      canGoForward: currentIndex < entries.length - 1,
    })
  }
  /** Without the address at which the page began, which only named it. */
  private async history(): Promise<History> {
    const { currentIndex, entries } = await this.session.send<History>('Page.getNavigationHistory')
    const first = entries[0]?.url.startsWith(GUEST_START) ? 1 : 0
    return { currentIndex: currentIndex - first, entries: entries.slice(first) }
  }

  state(): GuestState {
    return { ...this.current }
  }
  async navigate(url: string): Promise<void> {
    await this.session.send('Page.navigate', { url })
  }
  async go(step: -1 | 1): Promise<void> {
    const { currentIndex, entries } = await this.history()
    const entry = entries[currentIndex + step]
    if (entry) await this.session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }
  async reload(): Promise<void> {
    // After a crash a plain reload loads the page, but never draws it again.
    if (this.crashed) await this.navigate(this.current.url)
    else await this.session.send('Page.reload')
  }
  async stop(): Promise<void> {
    await this.session.send('Page.stopLoading')
  }
  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.session.send<{
      result: { value?: unknown }
      exceptionDetails?: { text: string; exception?: { description?: string } }
    }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async mouse(type: 'move' | 'down' | 'up', x: number, y: number): Promise<void> {
    const event = { move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased' }[type]
    const button = type === 'move' ? {} : { button: 'left', clickCount: 1 }
    await this.session.send('Input.dispatchMouseEvent', { type: event, x, y, ...button })
  }
  async key(key: string, modifiers: string[] = []): Promise<void> {
    const flags = modifiers.reduce((all, name) => all | (MODIFIERS[name] ?? 0), 0)
    const types = key.length === 1 && !(flags & ~MODIFIERS.Shift!)
    const code = KEY_CODES[key] ?? (/^[a-z0-9]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : undefined)
    const common = { key, modifiers: flags, windowsVirtualKeyCode: code }
    const text = key === 'Enter' ? '\r' : types ? key : undefined
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyDown', text, ...common })
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...common })
  }
  async insertText(text: string): Promise<void> {
    await this.session.send('Input.insertText', { text })
  }

  async capture({
    fullPage = false,
    maxWidth,
    quality,
  }: Parameters<GuestPage['capture']>[0] = {}): Promise<GuestCapture> {
    const { cssContentSize, cssVisualViewport } = await this.session.send<{
      cssContentSize: { width: number; height: number }
      cssVisualViewport: { clientWidth: number; clientHeight: number; pageX: number; pageY: number }
    }>('Page.getLayoutMetrics')
    const { clientWidth: width, clientHeight, pageX, pageY } = cssVisualViewport
    const height = fullPage ? cssContentSize.height : clientHeight
    const scale = maxWidth && width > maxWidth ? maxWidth / width : 1
    const shot = this.session.send<{ data: string }>('Page.captureScreenshot', {
      format: quality ? 'jpeg' : 'png',
      quality,
      captureBeyondViewport: fullPage,
      clip: { x: fullPage ? 0 : pageX, y: fullPage ? 0 : pageY, width, height, scale },
    })
    let timer: NodeJS.Timeout | undefined
    // With the window minimised the browser never answers.
    const late = new Promise<never>((_, reject) => {
      const message = 'The page could not be captured while it is hidden.'
      timer = setTimeout(() => reject(new Error(message)), CAPTURE_MS)
    })
    const { data } = await Promise.race([shot, late]).finally(() => clearTimeout(timer))
    return {
      data: Buffer.from(data, 'base64'),
      width: Math.round(width * scale),
      height: Math.round(height * scale),
    }
  }
  async openDevTools(): Promise<void> {
    await this.pipe.root.send('Target.openDevTools', { targetId: this.targetId })
  }
  on(event: string, listener: (detail: unknown) => void): Off {
    this.events.on(event, listener)
    return () => this.events.off(event, listener)
  }
}
