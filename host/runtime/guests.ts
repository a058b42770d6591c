import { EventEmitter } from 'node:events'
import type { BrowserPipe, Params } from './browser-pipe.ts'
import type { GuestCapture, GuestPage, GuestState, Off } from './types.ts'

const CAPTURE_MS = 5000
const WORLD = 'orvo-keys'
/** Keys that a guest leaves alone would act on our window: close it, open a tab. We hear of them instead. */
const reportKeys = `addEventListener('keydown', event => {
  const { key, ctrlKey, metaKey, altKey, shiftKey, defaultPrevented } = event
  const editing = /^[acvxzy]$/i.test(key) && !shiftKey && !altKey
  if (defaultPrevented || key.length > 1 && !/^(F\\d+|Tab|Arrow(Left|Right))$/.test(key)) return
  if (!(ctrlKey || metaKey || altKey || /^F\\d+$/.test(key)) || editing) return
  event.preventDefault()
  orvoKey(JSON.stringify({ key, ctrlKey, metaKey, altKey, shiftKey }))
})`
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }

class Guest implements GuestPage {
  readonly destroyed: Promise<void>
  markDestroyed!: () => void
  readonly events = new EventEmitter()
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
    private readonly session: string,
    private readonly pipe: BrowserPipe,
  ) {
    this.destroyed = new Promise(resolve => (this.markDestroyed = resolve))
    const on = (method: string, take: (params: Params) => void) =>
      pipe.on(method, (params, from) => {
        if (from === session) take(params)
      })
    on('Page.frameStartedLoading', ({ frameId }) => frameId === targetId && this.change({ loading: true }))
    on('Page.frameStoppedLoading', ({ frameId }) => frameId === targetId && this.change({ loading: false }))
    for (const method of ['Page.frameNavigated', 'Page.navigatedWithinDocument'])
      on(method, () => void this.readHistory())
    on('Inspector.targetCrashed', () => this.events.emit('gone', undefined))
    on('Runtime.consoleAPICalled', ({ type, args }) => {
      const texts = (args as { value?: unknown; description?: string }[]).map(
        ({ value, description }) => description ?? String(value),
      )
      this.events.emit('console', { level: type, text: texts.join(' ') })
    })
    on('Runtime.bindingCalled', ({ payload }) => this.events.emit('shortcut', JSON.parse(String(payload))))
  }

  async start(): Promise<void> {
    const { session } = this
    await Promise.all([
      this.pipe.send('Page.enable', {}, session),
      this.pipe.send('Runtime.enable', {}, session),
      this.pipe.send('Inspector.enable', {}, session),
      this.pipe.send('Runtime.addBinding', { name: 'orvoKey', executionContextName: WORLD }, session),
      this.pipe.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: reportKeys, worldName: WORLD },
        session,
      ),
    ])
  }

  change(changes: Partial<GuestState>): void {
    Object.assign(this.current, changes)
    this.events.emit('state', this.state())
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
  private history(): Promise<{
    currentIndex: number
    entries: { id: number; url: string; title: string }[]
  }> {
    return this.pipe.send('Page.getNavigationHistory', {}, this.session)
  }

  state(): GuestState {
    return { ...this.current }
  }
  async navigate(url: string): Promise<void> {
    const { errorText } = await this.pipe.send<{ errorText?: string }>('Page.navigate', { url }, this.session)
    if (errorText) this.events.emit('loadFailed', { url, error: errorText })
  }
  async go(step: -1 | 1): Promise<void> {
    const { currentIndex, entries } = await this.history()
    const entry = entries[currentIndex + step]
    if (entry) await this.pipe.send('Page.navigateToHistoryEntry', { entryId: entry.id }, this.session)
  }
  async reload(): Promise<void> {
    await this.pipe.send('Page.reload', {}, this.session)
  }
  async stop(): Promise<void> {
    await this.pipe.send('Page.stopLoading', {}, this.session)
  }
  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.pipe.send<{
      result: { value?: unknown }
      exceptionDetails?: { text: string; exception?: { description?: string } }
    }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true }, this.session)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }
  async mouse(type: 'move' | 'down' | 'up', x: number, y: number): Promise<void> {
    const event = { move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased' }[type]
    const button = type === 'move' ? {} : { button: 'left', clickCount: 1 }
    await this.pipe.send('Input.dispatchMouseEvent', { type: event, x, y, ...button }, this.session)
  }
  async key(key: string, modifiers: string[] = []): Promise<void> {
    const flags = modifiers.reduce((all, name) => all | (MODIFIERS[name] ?? 0), 0)
    const text = key === 'Enter' ? '\r' : key.length === 1 && !flags ? key : undefined
    const code = { Enter: 13, Tab: 9, Escape: 27, Backspace: 8, Delete: 46 }[key]
    const common = { key, modifiers: flags, ...(code ? { windowsVirtualKeyCode: code } : {}) }
    await this.pipe.send('Input.dispatchKeyEvent', { type: 'keyDown', text, ...common }, this.session)
    await this.pipe.send('Input.dispatchKeyEvent', { type: 'keyUp', ...common }, this.session)
  }
  async insertText(text: string): Promise<void> {
    await this.pipe.send('Input.insertText', { text }, this.session)
  }
  async capture({
    fullPage = false,
    maxWidth,
    quality,
  }: Parameters<GuestPage['capture']>[0] = {}): Promise<GuestCapture> {
    const { cssContentSize, cssVisualViewport } = await this.pipe.send<{
      cssContentSize: { width: number; height: number }
      cssVisualViewport: { clientWidth: number; clientHeight: number }
    }>('Page.getLayoutMetrics', {}, this.session)
    const width = cssVisualViewport.clientWidth
    const height = fullPage ? cssContentSize.height : cssVisualViewport.clientHeight
    const scale = maxWidth && width > maxWidth ? maxWidth / width : 1
    const { data } = await Promise.race([
      this.pipe.send<{ data: string }>(
        'Page.captureScreenshot',
        {
          format: quality ? 'jpeg' : 'png',
          quality,
          captureBeyondViewport: fullPage,
          clip: { x: 0, y: 0, width, height, scale },
        },
        this.session,
      ),
      // With the window minimised the browser never answers.
      new Promise<never>((_, reject) =>
        setTimeout(
          () => reject(new Error('The page could not be captured while it is hidden.')),
          CAPTURE_MS,
        ).unref(),
      ),
    ])
    return {
      data: Buffer.from(data, 'base64'),
      width: Math.round(width * scale),
      height: Math.round(height * scale),
    }
  }
  async openDevTools(): Promise<void> {
    await this.pipe.send('Target.openDevTools', { targetId: this.targetId })
  }
  on(event: string, listener: (detail: unknown) => void): Off {
    this.events.on(event, listener)
    return () => this.events.off(event, listener)
  }
}

/** Embedded pages. The page starts each at an address that names its number: `about:blank#g17`. */
export class GuestPages {
  private readonly byTarget = new Map<string, Guest>()
  private readonly events = new EventEmitter()

  constructor(pipe: BrowserPipe) {
    const meet = ({ targetInfo }: Params) => {
      const { targetId, type, url, title } = targetInfo as Record<
        'targetId' | 'type' | 'url' | 'title',
        string
      >
      const known = this.byTarget.get(targetId)
      if (known) return known.change({ title })
      const [, id, partition = ''] = /^about:blank#g(\d+)(?:,(.*))?$/.exec(url) ?? []
      if (type !== 'webview' || !id) return
      pipe.forward({ method: 'Target.attachToTarget', params: { targetId, flatten: true } }, ({ result }) => {
        if (!result) return
        const guest = new Guest(Number(id), partition, targetId, String(result.sessionId), pipe)
        this.byTarget.set(targetId, guest)
        guest.start().then(
          () => this.events.emit('guest', guest),
          error => console.error('[window] guest page lost:', error),
        )
      })
    }
    pipe.on('Target.targetCreated', meet)
    pipe.on('Target.targetInfoChanged', meet)
    pipe.on('Target.targetDestroyed', ({ targetId }) => {
      this.byTarget.get(String(targetId))?.markDestroyed()
      this.byTarget.delete(String(targetId))
    })
  }

  get(id: number): GuestPage | undefined {
    return [...this.byTarget.values()].find(guest => guest.id === id)
  }
  onGuest(listener: (guest: GuestPage) => void): Off {
    this.events.on('guest', listener)
    return () => this.events.off('guest', listener)
  }
}
