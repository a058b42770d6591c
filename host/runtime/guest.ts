import { EventEmitter } from 'node:events'
import { ARTIFACT_PARTITION, EXTENSION_PARTITION, WANTS_TO_STAY } from '@shared/browser-views.ts'
import type { BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import type { Downloads } from './downloads.ts'
import { guardKeys, LEAVING } from './frame-keys.ts'
import type { AuthAnswer } from './interception.ts'
import { followFields, OWN_WORLD } from './page-fields.ts'
import { browserAddress, schemeAddressOf } from './private-addresses.ts'
import { answers } from './page-health.ts'
import { keepSessionCookies } from './session-cookies.ts'
import type { GuestCapture, GuestPage, GuestState, Off } from './types.ts'

/** Start of an embedded page's initial URL, which contains its id and partition. */
const GUEST_START = 'about:blank#g'
const CAPTURE_MS = 5000
/** How long after a click or key press a navigation counts as requested by the person. */
const PRESS_MS = 1000
/** How long a click or key lets a web page open a tab. Browsers allow as much for popups, and a busy window may need it. */
const TAB_MS = 5000
const MAX_BLOCKED = 20
let dialogs = 0
const SEND_AGAIN =
  'This page is the answer to a form. Loading it again sends the form again, and may repeat an order or payment.'

interface History {
  currentIndex: number
  entries: { id: number; url: string; title: string }[]
}

/** Text and password that the person has entered in a dialog. */
interface Answer {
  text: string
  password: string
}
interface Evaluated {
  result: { type: string; value?: unknown; objectId?: string; description?: string }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}
/** Runs in the page to serialize the result of an expression. */
function toJson(this: unknown): string {
  try {
    const text = JSON.stringify(this)
    if (text !== undefined) return text
  } catch {
    // The value is circular or can't be serialized.
  }
  return JSON.stringify(String(this))
}

export class Guest implements GuestPage {
  readonly destroyed: Promise<void>
  markDestroyed!: () => void
  private readonly events = new EventEmitter()
  private origin = ''
  /** The local file to which the page was navigated by a person or agent, and not by a page. */
  ledTo = ''
  /** Address from which the document was loaded. The page can change the one that `state` tells, but not this. */
  loadedFrom = ''
  private readonly frames = new Set<string>()
  /** Time of the last click or key in the page; for artifacts only those in their own frames. */
  private pressedAt = -Infinity
  /** Times of the last clicks and keys that haven't opened a tab yet. */
  private presses: number[] = []
  private gaveFileAt: number | null = null
  private windowWanted = false
  /** During a screenshot the page is made to believe that it has the focus. */
  private isPosing = false
  /** Id of the open dialog that blocks the page. */
  private dialog: number | null = null
  /** Answers the dialog if it isn't one of the page's, but belongs to a navigation that waits for it. */
  private settle: ((answer: Answer | null) => void) | null = null
  /**
   * True if the page or one of its frames has just asked for a `beforeunload` dialog, and waits for the request that replaces it.
   */
  private isKept = false
  /** True if the person has just agreed to leave the page, so that its `beforeunload` dialog needs no second answer. */
  private mayGo = false
  private isReloading = false
  /** True while requests are sent to the network although the page has a service worker. */
  private isPastWorker = false
  private readonly current: GuestState = {
    url: '',
    title: '',
    loading: false,
    lost: false,
    written: false,
    canGoBack: false,
    canGoForward: false,
  }

  constructor(
    readonly id: number,
    readonly partition: string,
    private readonly targetId: string,
    private readonly session: BrowserSession,
    private readonly pipe: BrowserPipe,
    private readonly downloads: Downloads,
    /** The guest is a popup of another page, to which "back" leads. */
    private readonly isWindow = false,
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
      const { id: frameId, ...loaded } = frame as { id: string; url: string; unreachableUrl?: string }
      this.isKept = false
      if (frameId !== targetId) return
      this.mayGo = false
      // A new page was loaded meanwhile, so the question whether to leave the old one is no longer needed.
      this.endOwnDialog()
      this.change({ lost: Boolean(loaded.unreachableUrl), written: false, blockedSites: undefined })
      this.ledTo = ''
      this.loadedFrom = schemeAddressOf(loaded.url)
      this.refresh()
      if (loaded.unreachableUrl) this.tellFailure(loaded.unreachableUrl).catch(() => {})
    })
    session.on('Page.navigatedWithinDocument', () => this.refresh())
    let isLeaving = false
    session.on('Page.javascriptDialogOpening', ({ type, message, defaultPrompt, url }) => {
      // The browser lets embedded pages go without waiting for an answer. `mayLeave` asks instead.
      if (type === 'beforeunload') {
        this.isKept = !this.mayGo
        this.mayGo = isLeaving = false
        return
      }
      this.answerOwn(null)
      this.dialog = ++dialogs
      isLeaving = message === LEAVING
      const asked = isLeaving ? { type: 'beforeunload', message: '' } : { type, message }
      events.emit('dialog', { id: dialogs, ...asked, defaultText: defaultPrompt ?? '', url })
    })
    session.on('Page.javascriptDialogClosed', ({ result }) => {
      this.mayGo = isLeaving && Boolean(result)
      this.endDialog()
    })
    session.on('Inspector.targetCrashed', () => {
      this.change({ loading: false, lost: true })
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
      // Frames of extensions are transparent, so that the panel or pane behind them gives them its color.
      this.partition === EXTENSION_PARTITION &&
        this.session.send('Emulation.setDefaultBackgroundColorOverride', {
          color: { r: 0, g: 0, b: 0, a: 0 },
        }),
      // An artifact's policy keeps it from sending data to other sites, but doesn't apply to these connections.
      this.partition === ARTIFACT_PARTITION &&
        this.session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: 'delete globalThis.RTCPeerConnection; delete globalThis.webkitRTCPeerConnection',
          runImmediately: true,
        }),
      this.partition === ARTIFACT_PARTITION &&
        this.session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${String(followFields)})()`,
          worldName: OWN_WORLD,
          runImmediately: true,
        }),
      guardKeys(this.pipe, this.session, {
        topFrame: true,
        unused: keys => this.events.emit('shortcut', keys),
        pressed: () => {
          this.pressedAt = performance.now()
          this.presses = [...this.recentPresses(), this.pressedAt]
        },
        focusMoved: () => {
          if (!this.isPosing) this.events.emit('focusMoved')
        },
        renamed: () => this.refresh(),
        written: () => this.change({ written: true }),
        fullScreen: isFull => this.events.emit('fullScreen', isFull),
        ...(this.partition === ARTIFACT_PARTITION && {
          pressHost: 'orvo-a-',
          blocked: url => this.noteBlocked(url),
        }),
        meet: session => this.followFrames(session),
      }),
    ])
    await this.readHistory()
  }

  private noteBlocked(url: string): void {
    const { origin } = URL.canParse(url) ? new URL(url) : { origin: '' }
    const site = origin.replace(/^ws/, 'http')
    const { blockedSites = [] } = this.current
    if (/^https?:/.test(site) && !blockedSites.includes(site) && blockedSites.length < MAX_BLOCKED)
      this.change({ blockedSites: [...blockedSites, site] })
  }
  private followFrames(session: BrowserSession): void {
    // A window without a click doesn't take back the wish: the page may open several at once, and the click counts for the first.
    session.on('Page.windowOpen', ({ url, userGesture, windowFeatures }) => {
      const hasOpener = !(windowFeatures as string[]).includes('noopener')
      if (userGesture && hasOpener) this.windowWanted = true
      this.wantsToOpen(String(url), Boolean(userGesture), hasOpener, session !== this.session)
    })
    session.on('Page.frameAttached', ({ frameId }) => this.frames.add(String(frameId)))
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // With the reason "swap", the frame isn't gone, but continues in another process.
      if (reason !== 'swap') this.frames.delete(String(frameId))
    })
  }

  /** The browser reports a user gesture for several seconds, so for artifacts the last click or key counts. */
  wantsToOpen(url: string, userGesture = true, hasOpener = false, isOfOtherSite = false): void {
    // Artifacts are recognized by their partition, as a new page has no URL yet.
    const pressed = this.partition !== ARTIFACT_PARTITION || performance.now() - this.pressedAt <= PRESS_MS
    this.events.emit('openUrl', { url, userGesture: userGesture && pressed, hasOpener, isOfOtherSite })
  }
  keepSessionCookies(): Promise<void> {
    return keepSessionCookies(this.session)
  }
  takeWindowWish(): boolean {
    const { windowWanted } = this
    this.windowWanted = false
    return windowWanted
  }
  private recentPresses(): number[] {
    const limit = this.partition === ARTIFACT_PARTITION ? PRESS_MS : TAB_MS
    return this.presses.filter(at => performance.now() - at <= limit)
  }
  mayOpenTab(): boolean {
    const [press, ...others] = this.recentPresses()
    this.presses = others
    return press !== undefined
  }
  /** The browser shows an error page of its own, from which the reason is read. */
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
  /** Reads URL and title from the browser's history, which is updated a moment after its events. */
  refresh(): void {
    this.readHistory().catch(() => {})
  }
  private async readHistory(): Promise<void> {
    const { currentIndex, entries } = await this.history()
    const entry = entries[currentIndex]
    const url = entry?.url ?? ''
    this.letWrite(url)
    this.change({
      url: schemeAddressOf(url),
      title: entry?.title ?? '',
      canGoBack: currentIndex > 0 || this.isWindow,
      canGoForward: currentIndex < entries.length - 1,
    })
  }
  /** Allows a page to write to the clipboard, as in any browser, but not to read it. */
  private letWrite(url: string): void {
    const { origin } = URL.canParse(url) ? new URL(url) : { origin: 'null' }
    if (origin === 'null' || origin === this.origin) return
    this.origin = origin
    const permission = { name: 'clipboard-write' }
    this.pipe.root.post('Browser.setPermission', { permission, setting: 'granted', origin })
  }
  /** History without the initial entry, which only contained the page's id. */
  private async history(): Promise<History> {
    const { currentIndex, entries } = await this.session.send<History>('Page.getNavigationHistory')
    const begin = entries[0]?.url ?? ''
    const isOver = this.isWindow ? begin === 'about:blank' && currentIndex > 0 : begin.startsWith(GUEST_START)
    const first = isOver ? 1 : 0
    return { currentIndex: currentIndex - first, entries: entries.slice(first) }
  }

  state(): GuestState {
    return { ...this.current }
  }
  async navigate(wanted: string): Promise<void> {
    const url = browserAddress(wanted)
    if (!(await this.mayLeave())) return
    // Web pages must not navigate to local URLs, so the requested one is remembered.
    if (url !== wanted) this.ledTo = url.replace(/#.*/s, '')
    const { errorText } = await this.session.send<{ errorText?: string }>('Page.navigate', { url })
    if (errorText) throw new Error(errorText)
  }
  /**
   * Called before a document is loaded in a frame. Asks the person first if that would lose what they have changed in the page, or
   * send a form again. The request waits, and the page stays as it is if they say no.
   */
  async mayLoad(frame: string, method: string): Promise<boolean> {
    const { isKept, isPastWorker } = this
    const isReloading = this.isReloading && frame === this.targetId
    this.isKept = false
    if (isReloading) this.isReloading = false
    // Not awaited, because the page carries out commands only after the waiting request.
    const passed = isReloading && isPastWorker ? this.passWorker(false).catch(() => {}) : null
    if (isKept && !(await this.ask('beforeunload'))) return false
    if (!isReloading) return true
    if (method === 'POST') return (await this.ask('confirm', SEND_AGAIN)) !== null
    // Reloads the page once more through its service worker, which may have a copy for use without a network.
    void passed?.then(() => {
      this.mayGo = true
      return this.evaluate('location.reload()').catch(() => {})
    })
    return !passed
  }
  /** Lets the page's requests bypass its service worker, so that they reach the network, where the host can hold them back. */
  private async passWorker(bypass: boolean): Promise<void> {
    if (bypass === this.isPastWorker) return
    this.isPastWorker = bypass
    if (bypass) await this.session.send('Network.enable')
    await this.session.send('Network.setBypassServiceWorker', { bypass })
    if (!bypass) await this.session.send('Network.disable')
  }
  private hasWorker(): Promise<unknown> {
    return this.evaluate('Boolean(navigator.serviceWorker?.controller)', { apart: true }).catch(() => false)
  }
  /**
   * Asks before the host leaves a page with a service worker. The worker may answer the request itself, and `mayLoad` wouldn't be
   * called then.
   */
  private async mayLeave(): Promise<boolean> {
    // A crashed page can't answer, and neither can a page with an open dialog.
    if (this.current.lost || this.dialog !== null || !(await this.hasWorker())) return true
    return (this.mayGo = await this.mayEnd())
  }
  private async mayEnd(): Promise<boolean> {
    const wantsToStay = await this.evaluate(WANTS_TO_STAY).catch(() => false)
    return !wantsToStay || (await this.ask('beforeunload')) !== null
  }
  /**
   * Asks the person for a user name and password in the page's pane. The browser's own dialog would take the keyboard at any time,
   * also from a terminal in which the person is entering another password.
   */
  async signIn(frame: string, site: string): Promise<AuthAnswer> {
    // The whole page is about to be replaced, so a question about the previous navigation is over.
    if (frame === this.targetId) this.endOwnDialog()
    while (this.dialog !== null) await new Promise(resolve => this.events.once('dialogClosed', resolve))
    const answer = await this.ask('signIn', `Sign in to ${site}`)
    return answer
      ? { response: 'ProvideCredentials', username: answer.text, password: answer.password }
      : { response: 'CancelAuth' }
  }
  /** Shows a dialog of our own in the page's pane. Null if the person refuses. */
  private async ask(type: 'beforeunload' | 'confirm' | 'signIn', message = ''): Promise<Answer | null> {
    this.dialog = ++dialogs
    const answer = new Promise<Answer | null>(resolve => (this.settle = resolve))
    this.events.emit('dialog', { id: dialogs, type, message, defaultText: '', url: this.current.url })
    return await Promise.race([answer, this.destroyed.then(() => null)])
  }
  private answerOwn(answer: Answer | null): boolean {
    const { settle } = this
    this.settle = null
    settle?.(answer)
    return settle !== null
  }
  private endOwnDialog(): void {
    if (this.answerOwn(null)) this.endDialog()
  }
  async answerDialog(id: number, accept: boolean, promptText?: string, password = ''): Promise<void> {
    if (id !== this.dialog) return
    this.endDialog()
    if (this.answerOwn(accept ? { text: promptText ?? '', password } : null)) return
    await this.session.send('Page.handleJavaScriptDialog', { accept, promptText })
  }
  private endDialog(): void {
    if (this.dialog !== null) this.events.emit('dialogClosed', this.dialog)
    this.dialog = null
  }
  async go(step: -1 | 1): Promise<void> {
    const { currentIndex, entries } = await this.history()
    const entry = entries[currentIndex + step]
    if (!entry && step < 0 && this.isWindow) await this.closeWindow()
    if (!entry || !(await this.mayLeave())) return
    this.ledTo = entry.url.replace(/#.*/s, '')
    await this.session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }
  async closeWindow(): Promise<void> {
    // A window that hangs or has crashed can't answer. One with a dialog does so once the person has answered that.
    const canAnswer = !this.current.lost && (this.dialog !== null || (await answers(this.session)))
    // The browser doesn't ask the page itself when a window is closed this way.
    if (!canAnswer || (await this.mayEnd()))
      await this.pipe.root.send('Target.closeTarget', { targetId: this.targetId })
  }
  async endIfHung(): Promise<boolean> {
    if (this.current.lost || this.dialog !== null || (await answers(this.session))) return false
    const ended = new Promise<void>(resolve => this.events.once('gone', resolve))
    this.session.post('Page.crash')
    await Promise.race([ended, this.destroyed])
    return true
  }
  async reload(): Promise<void> {
    if (this.current.lost) await this.navigate(this.current.url)
    // The protocol's own reload command would reload the window that contains the page.
    else {
      this.isReloading = true
      if (await this.hasWorker()) await this.passWorker(true)
      await this.evaluate('location.reload()')
    }
  }
  async stop(): Promise<void> {
    await this.session.send('Page.stopLoading')
  }
  async evaluate(expression: string, { apart = false } = {}): Promise<unknown> {
    const contextId = apart ? await this.ownContext() : undefined
    const answer = this.session.send<Evaluated>('Runtime.evaluate', {
      expression,
      contextId,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    let off = () => {}
    // The browser never answers for a page that has crashed, or was ended because it hung.
    const gone = new Promise<never>((_, reject) => {
      off = this.on('gone', () => reject(new Error('The page crashed meanwhile')))
    })
    const { result, exceptionDetails } = await Promise.race([answer, gone]).finally(off)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }
  async evaluateToJson(expression: string): Promise<unknown> {
    const { exceptionDetails, result } = await this.session.send<Evaluated>('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    const { description, objectId, type, value } = result
    if (!objectId) return type === 'bigint' ? description?.replace(/n$/, '') : (value ?? null)
    const copy = await this.session.send<Evaluated>('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: String(toJson),
      returnByValue: true,
    })
    this.session.post('Runtime.releaseObject', { objectId })
    return typeof copy.result.value === 'string' ? JSON.parse(copy.result.value) : null
  }
  /** Returns the isolated world of the current document. */
  private async ownContext(): Promise<number> {
    const { executionContextId } = await this.session.send<{ executionContextId: number }>(
      'Page.createIsolatedWorld',
      { frameId: this.targetId, worldName: OWN_WORLD },
    )
    return executionContextId
  }

  async capture(options: Parameters<GuestPage['capture']>[0] = {}): Promise<GuestCapture> {
    this.isPosing = true
    try {
      // Without this emulation, the browser doesn't render a hidden page.
      await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      return await this.shoot(options)
    } finally {
      this.session.post('Emulation.setFocusEmulationEnabled', { enabled: false })
      this.isPosing = false
    }
  }
  private async shoot({
    fullPage = false,
    maxWidth,
    maxHeight = Infinity,
    quality,
  }: NonNullable<Parameters<GuestPage['capture']>[0]>): Promise<GuestCapture> {
    const { cssContentSize, cssVisualViewport } = await this.session.send<{
      cssContentSize: { width: number; height: number }
      cssVisualViewport: { clientWidth: number; clientHeight: number; pageX: number; pageY: number }
    }>('Page.getLayoutMetrics')
    const { clientWidth, clientHeight, pageX, pageY } = cssVisualViewport
    const width = Math.ceil(fullPage ? cssContentSize.width : clientWidth)
    const height = Math.min(maxHeight, Math.ceil(fullPage ? cssContentSize.height : clientHeight))
    if (!width || !height) throw new Error('The page has nothing to capture yet')
    const scale = maxWidth && width > maxWidth ? maxWidth / width : 1
    const shot = this.session.send<{ data: string }>('Page.captureScreenshot', {
      format: quality ? 'jpeg' : 'png',
      quality,
      captureBeyondViewport: fullPage,
      clip: { x: fullPage ? 0 : pageX, y: fullPage ? 0 : pageY, width, height, scale },
    })
    let timer: NodeJS.Timeout | undefined
    // If the window is minimized, the browser never answers.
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
  mayGiveFile(): boolean {
    const may = this.gaveFileAt === null || this.pressedAt > this.gaveFileAt
    if (may) this.gaveFileAt = performance.now()
    return may
  }
  cancelDownload(id: string): void {
    this.downloads.cancel(id)
  }
  holds(frame: string): boolean {
    return frame === this.targetId || this.frames.has(frame)
  }
  async openDevTools(): Promise<void> {
    await this.pipe.root.send('Target.openDevTools', { targetId: this.targetId })
  }
  tell(event: string, detail: unknown): void {
    this.events.emit(event, detail)
  }
  on(event: string, listener: (detail: never) => void): Off {
    this.events.on(event, listener as () => void)
    return () => this.events.off(event, listener as () => void)
  }
}
