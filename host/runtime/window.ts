import { EventEmitter } from 'node:events'
import { toFailedReply } from '@shared/errors.ts'
import type { BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import { isDesktopFullscreen, setDesktopFullscreen } from './desktop/desktop-fullscreen.ts'
import { fitToScreen } from './fit-to-screen.ts'
import { PageHealth } from './page-health.ts'
import { PageLink } from './page-link.ts'
import type { HostPost, PagePost } from './page-transport.ts'
import type { PageZoom } from './page-zoom.ts'
import { holdWindow } from './window-hold.ts'
import type { AppWindow, Bounds, Off, WindowState } from './types.ts'

export const BINDING = '__orvo'
export type Answer = (from: AppWindow, ...args: never[]) => unknown

/** Triggers the page's listeners that save data. */
const LEAVE = `dispatchEvent(new Event('pagehide'))`
/** A page that is busy for longer is considered hanging. */
const BUSY_MS = 6000

/** Media features of a touch screen without a mouse. */
const TOUCH_MEDIA = [
  { name: 'hover', value: 'none' },
  { name: 'any-hover', value: 'none' },
  { name: 'pointer', value: 'coarse' },
  { name: 'any-pointer', value: 'coarse' },
]

export class BrowserWindow implements AppWindow {
  readonly closed: Promise<void>
  readonly events = new EventEmitter()
  focused = true
  private focusReads = 0

  private markClosed!: () => void
  private readonly health: PageHealth
  private link: PageLink | null = null
  private letGo = () => {}
  private pageContexts = new Set<number>()
  private devTools: string | null = null
  private readonly media = { scheme: [] as typeof TOUCH_MEDIA, touch: [] as typeof TOUCH_MEDIA }
  /** Full screen was set by the window manager, which the browser doesn't know. */
  private fillsScreen = false
  /** Whether the window itself was in full screen before an embedded page filled the screen. */
  private filledBefore = false
  private minimum = { width: 0, height: 0 }
  /** The person can't change the window's size, which is the minimum. */
  private isFixed = false

  constructor(
    readonly name: string,
    readonly targetId: string,
    readonly session: BrowserSession,
    private readonly pipe: BrowserPipe,
    pageOrigin: string,
    private readonly answers: ReadonlyMap<string, Answer>,
    private readonly zoom: PageZoom,
  ) {
    this.closed = new Promise(resolve => (this.markClosed = resolve))
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { id, origin, auxData } = context as {
        id: number
        origin: string
        auxData: { isDefault: boolean; frameId: string }
      }
      if (auxData.isDefault && auxData.frameId === targetId && origin === pageOrigin)
        this.pageContexts.add(id)
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.pageContexts.delete(executionContextId as number)
    })
    session.on('Runtime.executionContextsCleared', () => this.pageContexts.clear())
    // Nested frames can also call the binding, so only the page's own context is accepted.
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING && this.pageContexts.has(executionContextId as number))
        this.take(JSON.parse(String(payload)) as PagePost)
    })
    session.on('Page.lifecycleEvent', ({ name }) => {
      if (name === 'firstContentfulPaint') this.events.emit('painted')
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      const { parentId, url } = frame as { parentId?: string; url: string }
      if (parentId) return
      this.events.emit('navigated')
      if (`${url}/`.startsWith(`${pageOrigin}/`) || !/^https?:/.test(url)) return
      // No script may replace our page with another site, which would look like a part of the application.
      session.post('Page.navigate', { url: `${pageOrigin}/` })
      this.events.emit('openUrl', url)
    })
    this.health = new PageHealth(session, () => this.devTools !== null)
    void this.closed.then(this.health.watch())
  }

  /** The message stream of the current document; a new document gets a new one. */
  pageLink(page: string): PageLink {
    if (this.link?.page !== page) {
      this.link?.close()
      this.link = new PageLink(page)
    }
    return this.link
  }

  private take({ page, id, channel, args }: PagePost): void {
    const link = this.pageLink(page)
    if (id === undefined) return this.takeMessage(channel, args)
    void (async () => {
      try {
        const answer = this.answers.get(channel)
        if (!answer) throw new Error(`No handler registered for '${channel}'`)
        link.send({ id, result: await answer(this, ...(args as never[])) })
      } catch (thrown) {
        const error = thrown instanceof Error ? thrown : new Error(String(thrown))
        const told = `Error invoking remote method '${channel}': ${error.name}: ${error.message}`
        link.send({ id, ...toFailedReply(error, told) })
      }
    })()
  }

  private takeMessage(channel: string, args: unknown[]): void {
    if (channel === 'runtime:resize') {
      this.events.emit('resize')
      this.keepMinimum(args[0] as Bounds).catch(() => {})
    } else if (channel === 'runtime:openUrl') this.events.emit('openUrl', args[0])
    else
      void (async () => this.answers.get(channel)?.(this, ...(args as never[])))().catch(error =>
        console.error(`[window] ${channel} failed:`, error),
      )
  }

  /** Updates whether the window has the focus, either in its page or in an embedded one, which the page can't see. */
  async readFocus(isInGuest: () => Promise<boolean>): Promise<void> {
    const read = ++this.focusReads
    const { result } = await this.session.send<{ result: { value?: unknown } }>('Runtime.evaluate', {
      expression: `document.hasFocus() || (document.activeElement?.matches('controlledframe') ? 'guest' : false)`,
    })
    const focused = result.value === 'guest' ? await isInGuest() : Boolean(result.value)
    if (read !== this.focusReads || focused === this.focused) return
    this.focused = focused
    this.events.emit(focused ? 'focus' : 'blur')
  }

  send(channel: string, ...args: unknown[]): boolean {
    this.link?.send({ channel, args } satisfies HostPost)
    return this.link !== null
  }

  private async placement(): Promise<{
    windowId: number
    bounds: Partial<Bounds> & { windowState?: WindowState }
  }> {
    const found = await this.pipe.root.send<{
      windowId: number
      bounds: { left?: number; top?: number; width?: number; height?: number; windowState?: WindowState }
    }>('Browser.getWindowForTarget', { targetId: this.targetId })
    const { left: x, top: y, width, height, windowState } = found.bounds
    return { windowId: found.windowId, bounds: { x, y, width, height, windowState } }
  }
  async state(): Promise<WindowState> {
    if (this.fillsScreen) this.fillsScreen = await isDesktopFullscreen(this.pipe.pid)
    return this.fillsScreen ? 'fullscreen' : ((await this.placement()).bounds.windowState ?? 'normal')
  }
  async setState(state: WindowState): Promise<void> {
    if (this.fillsScreen && state !== 'minimized') {
      if (state === 'fullscreen') return
      this.fillsScreen = false
      await setDesktopFullscreen(this.pipe.pid, false)
      // Leaving full screen has restored the previous state.
      if (state === 'normal') return
    }
    const { windowId, bounds } = await this.placement()
    if (bounds.windowState === state) return
    if (state === 'fullscreen') {
      // The field is set before the window grows, as the resize event follows at once.
      this.fillsScreen = true
      this.fillsScreen = await setDesktopFullscreen(this.pipe.pid, true)
      if (this.fillsScreen) return
    }
    const set = (windowState: WindowState) =>
      this.pipe.root.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    // The browser refuses some changes between special states, so these go through "normal".
    await set(state).catch(async () => {
      await set('normal')
      await set(state)
    })
  }
  /** Called when an embedded page fills the screen, and when it no longer does. */
  async followPage(isFull: boolean): Promise<void> {
    if (isFull) {
      this.filledBefore = this.fillsScreen
      return
    }
    // If the window keeps its size, the browser doesn't tell the window's document that the page has left full screen, and the
    // page would go on covering it.
    this.session.post('Runtime.evaluate', {
      expression: 'document.fullscreenElement && document.exitFullscreen()',
    })
    if (this.filledBefore && (await this.state()) !== 'fullscreen') await this.setState('fullscreen')
  }
  async bounds(): Promise<Bounds> {
    const { x = 0, y = 0, width = 0, height = 0 } = (await this.placement()).bounds
    return { x, y, width, height }
  }
  async setBounds({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    const { windowId } = await this.placement()
    await this.pipe.root.send('Browser.setWindowBounds', {
      windowId,
      bounds: { left: x, top: y, width, height },
    })
  }
  setMinimum(minimum: { width: number; height: number }, isFixed: boolean): void {
    Object.assign(this, { minimum, isFixed })
  }
  /** The browser doesn't support limits of a window's size, so the size is changed afterwards. */
  private async keepMinimum(screen: Bounds): Promise<void> {
    const state = await this.state()
    if (state === 'minimized' || (state !== 'normal' && !this.isFixed)) return
    // Only then, because the window may just be maximized, which the browser reports a moment after the new size.
    if (this.isFixed) await this.setState('normal')
    const bounds = await this.bounds()
    const limit = (side: 'width' | 'height') => {
      const least = Math.min(this.minimum[side], screen[side])
      return this.isFixed ? least : Math.max(least, bounds[side])
    }
    const [width, height] = [limit('width'), limit('height')]
    if (width !== bounds.width || height !== bounds.height)
      await this.setBounds(fitToScreen({ ...bounds, width, height }, screen))
  }

  setZoom(factor: number): Promise<void> {
    return this.zoom.set(this.session, factor)
  }
  async focus(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.setState('normal')
    await this.pipe.root.send('Target.activateTarget', { targetId: this.targetId })
    await this.session.send('Page.bringToFront')
  }
  hold(onWish: () => void): void {
    this.letGo = holdWindow(this.session, this.targetId, onWish)
  }
  async close(): Promise<void> {
    this.letGo()
    // The browser gives a busy page less than a second, so data is saved before closing.
    const saved = this.session.send('Runtime.evaluate', { expression: LEAVE }).catch(() => {})
    await Promise.race([saved, new Promise(resolve => setTimeout(resolve, BUSY_MS).unref())])
    await this.pipe.root.send('Target.closeTarget', { targetId: this.targetId })
  }
  reload(options?: { force?: boolean }): Promise<void> {
    return this.health.reload(options)
  }
  async toggleDevTools(): Promise<void> {
    if (this.devTools) {
      const targetId = this.devTools
      this.devTools = null
      // If the developer tools were closed by hand, they are opened again.
      const { success } = await this.pipe.root
        .send<{ success: boolean }>('Target.closeTarget', { targetId })
        .catch(() => ({ success: false }))
      if (success) return
    }
    const { targetId } = this
    const opened = await this.pipe.root.send<{ targetId: string }>('Target.openDevTools', { targetId })
    this.devTools = opened.targetId
  }
  async emulate({ touch, scheme }: { touch?: boolean; scheme?: 'light' | 'dark' | null }): Promise<boolean> {
    const { session, media } = this
    if (touch !== undefined) {
      await session.send('Emulation.setTouchEmulationEnabled', { enabled: touch, maxTouchPoints: 1 })
      await session.send('Emulation.setEmitTouchEventsForMouse', { enabled: touch, configuration: 'mobile' })
      media.touch = touch ? TOUCH_MEDIA : []
    }
    if (scheme !== undefined) media.scheme = scheme ? [{ name: 'prefers-color-scheme', value: scheme }] : []
    // Each call replaces the previous values.
    await session.send('Emulation.setEmulatedMedia', { features: [...media.scheme, ...media.touch] })
    if (scheme !== undefined) this.events.emit('scheme', scheme)
    return touch ?? false
  }

  markGone(): void {
    this.link?.close()
    this.link = null
    this.markClosed()
  }

  on(event: string, listener: (...args: never[]) => void): Off {
    this.events.on(event, listener as () => void)
    return () => this.events.off(event, listener as () => void)
  }
}
