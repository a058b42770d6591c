import { EventEmitter } from 'node:events'
import type { BrowserPipe, Params } from './browser-pipe.ts'
import { PageLink } from './page-link.ts'
import type { HostPost, PagePost } from './page-transport.ts'
import type { AppWindow, Bounds, Off, WindowState } from './types.ts'

export const BINDING = '__orvo'
type Answer = (from: AppWindow, ...args: never[]) => unknown

/** One of our windows, with the page in it. */
export class BrowserWindow implements AppWindow {
  readonly closed: Promise<void>
  readonly events = new EventEmitter()
  link: PageLink | null = null
  focused = true

  private markClosed!: () => void
  private pageContexts = new Set<number>()
  private devTools: string | null = null
  private readonly minimum: { width: number; height: number } = { width: 0, height: 0 }

  constructor(
    readonly name: string,
    readonly targetId: string,
    private readonly session: string,
    private readonly pipe: BrowserPipe,
    pageOrigin: string,
    private readonly answers: ReadonlyMap<string, Answer>,
  ) {
    this.closed = new Promise(resolve => (this.markClosed = resolve))
    const on = (method: string, take: (params: Params) => void) =>
      pipe.on(method, (params, from) => {
        if (from === session) take(params)
      })
    on('Runtime.executionContextCreated', ({ context }) => {
      const { id, origin, auxData } = context as {
        id: number
        origin: string
        auxData: { isDefault: boolean; frameId: string }
      }
      if (auxData.isDefault && auxData.frameId === targetId && origin === pageOrigin)
        this.pageContexts.add(id)
    })
    on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.pageContexts.delete(executionContextId as number)
    })
    on('Runtime.executionContextsCleared', () => this.pageContexts.clear())
    on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING && this.pageContexts.has(executionContextId as number))
        this.take(JSON.parse(String(payload)) as PagePost)
    })
    on('Page.frameNavigated', ({ frame }) => {
      if (!(frame as { parentId?: string }).parentId) this.events.emit('navigated')
    })
    on('Inspector.targetCrashed', () => {
      console.error('[window] the page crashed and is loaded again')
      this.pipe.post('Page.reload', {}, session)
    })
  }

  /** The page that now speaks; a new document starts with an empty road. */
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
      let post: HostPost
      try {
        const answer = this.answers.get(channel)
        if (!answer) throw new Error(`No handler registered for '${channel}'`)
        post = { id, result: await answer(this, ...(args as never[])) }
      } catch (thrown) {
        const error = thrown instanceof Error ? thrown : new Error(String(thrown))
        post = { id, error: `Error invoking remote method '${channel}': ${error.name}: ${error.message}` }
      }
      link.send(post)
    })()
  }

  private takeMessage(channel: string, args: unknown[]): void {
    if (channel === 'runtime:focus') {
      this.focused = Boolean(args[0])
      this.events.emit(this.focused ? 'focus' : 'blur')
    } else if (channel === 'runtime:resize') {
      this.events.emit('resize')
      void this.keepMinimum()
    } else if (channel === 'runtime:openUrl') this.events.emit('openUrl', args[0])
    else
      void Promise.resolve(this.answers.get(channel)?.(this, ...(args as never[]))).catch(error =>
        console.error(`[window] ${channel} failed:`, error),
      )
  }

  send(channel: string, ...args: unknown[]): boolean {
    this.link?.send({ channel, args })
    return this.link !== null
  }

  private async placement(): Promise<{
    windowId: number
    bounds: Partial<Bounds> & { windowState?: WindowState }
  }> {
    const found = await this.pipe.send<{
      windowId: number
      bounds: { left?: number; top?: number; width?: number; height?: number; windowState?: WindowState }
    }>('Browser.getWindowForTarget', { targetId: this.targetId })
    const { left: x, top: y, width, height, windowState } = found.bounds
    return { windowId: found.windowId, bounds: { x, y, width, height, windowState } }
  }
  async state(): Promise<WindowState> {
    return (await this.placement()).bounds.windowState ?? 'normal'
  }
  async setState(state: WindowState): Promise<void> {
    const { windowId, bounds } = await this.placement()
    if (bounds.windowState === state) return
    // The browser changes between two special states only by way of the normal one.
    if (bounds.windowState !== 'normal' && state !== 'normal')
      await this.pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    await this.pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: state } })
  }
  async bounds(): Promise<Bounds> {
    const { x = 0, y = 0, width = 0, height = 0 } = (await this.placement()).bounds
    return { x, y, width, height }
  }
  async setBounds({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    const { windowId } = await this.placement()
    await this.pipe.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } })
  }
  setMinimum(width: number, height: number): void {
    Object.assign(this.minimum, { width, height })
  }
  private async keepMinimum(): Promise<void> {
    const { bounds } = await this.placement()
    if (bounds.windowState !== 'normal') return
    const width = Math.max(bounds.width ?? 0, this.minimum.width)
    const height = Math.max(bounds.height ?? 0, this.minimum.height)
    if (width !== bounds.width || height !== bounds.height) await this.setBounds({ width, height })
  }

  async setZoom(factor: number): Promise<void> {
    await this.evaluate(`document.documentElement.style.zoom = ${Number(factor)}`)
  }
  async focus(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.setState('normal')
    await this.pipe.send('Target.activateTarget', { targetId: this.targetId })
    await this.pipe.send('Page.bringToFront', {}, this.session)
  }
  async close(): Promise<void> {
    await this.pipe.send('Target.closeTarget', { targetId: this.targetId })
  }
  async reload(options: { force?: boolean } = {}): Promise<void> {
    await this.pipe.send('Page.reload', { ignoreCache: options.force ?? false }, this.session)
  }
  async toggleDevTools(): Promise<void> {
    if (this.devTools) {
      const targetId = this.devTools
      this.devTools = null
      await this.pipe.send('Target.closeTarget', { targetId })
    } else {
      const opened = await this.pipe.send<{ targetId: string }>('Target.openDevTools', {
        targetId: this.targetId,
      })
      this.devTools = opened.targetId
    }
  }
  async emulate({ touch, scheme }: { touch?: boolean; scheme?: 'light' | 'dark' | null }): Promise<boolean> {
    if (touch !== undefined) {
      await this.pipe.send(
        'Emulation.setTouchEmulationEnabled',
        { enabled: touch, maxTouchPoints: 1 },
        this.session,
      )
      await this.pipe.send(
        'Emulation.setEmitTouchEventsForMouse',
        { enabled: touch, configuration: 'mobile' },
        this.session,
      )
    }
    if (scheme !== undefined) {
      const features = scheme ? [{ name: 'prefers-color-scheme', value: scheme }] : []
      await this.pipe.send('Emulation.setEmulatedMedia', { features }, this.session)
    }
    return touch ?? false
  }

  /** The path of the file that the page has put into a slot; null for one made in memory. */
  async filePath(slot: number): Promise<string | null> {
    const { result } = await this.pipe.send<{ result: { objectId?: string } }>(
      'Runtime.evaluate',
      { expression: `window[Symbol.for('orvo.files')].get(${Number(slot)})` },
      this.session,
    )
    if (!result.objectId) return null
    const { path } = await this.pipe.send<{ path: string }>(
      'DOM.getFileInfo',
      { objectId: result.objectId },
      this.session,
    )
    return path || null
  }
  private evaluate(expression: string): Promise<Params> {
    return this.pipe.send('Runtime.evaluate', { expression }, this.session)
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
