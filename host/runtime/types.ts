/** What the desktop layer offers the host. Nothing of the browser's own protocol appears here. */

export type Off = () => void

/** The private addresses that the application serves itself. */
export type Scheme = 'app' | 'asset' | 'file' | 'orvo-artifact' | 'orvo-ext'
/** Who asked for a file. `origin` is written with the scheme names above. */
export interface Initiator {
  kind: 'window' | 'frame' | 'guest' | 'unknown'
  origin: string
}
export type SchemeHandler = (request: Request, from: Initiator) => Response | Promise<Response>

/** A file of the page with what is said about it. */
export interface ReadyFile {
  path: string
  headers: Record<string, string>
  body: Buffer
}

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}
export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

/**
 * What the page's bridge script stands on: `transport` in the scope of the preload's source text. It exists only in
 * the main frame of our own windows.
 */
export interface PageTransport {
  /** Rejects with an error whose message is the host's, prefixed as "Error invoking remote method '<channel>': <name>: ". */
  request(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: never[]) => void): Off
  /** The path on disk of a dropped or picked file; null for files made in memory. */
  filePath: (file: File) => Promise<string | null>
}

export interface RuntimeFeatures {
  guestPages: boolean
  /** How many window buttons the browser draws over each upper corner of a page that draws the whole window. */
  cornerButtons: { start: number; end: number }
}
export interface Runtime {
  readonly features: RuntimeFeatures
  readonly browserVersion: string
  openWindow(options: {
    name: string
    /** Path within the `app` scheme. */
    path: string
    size: Bounds
    minWidth?: number
    minHeight?: number
    /** It keeps its size. */
    isFixed?: boolean
  }): Promise<AppWindow>
  /** Answers a channel of every window; a thrown error rejects the page's request. */
  handle(channel: string, answer: (from: AppWindow, ...args: never[]) => unknown): void
  guest(id: number): GuestPage | undefined
  onGuest(listener: (guest: GuestPage) => void): Off
  /** WebSocket address through which a test drives the same window; only in test mode. */
  testEndpoint(): Promise<string>
  quit(): Promise<void>
  readonly exited: Promise<number | null>
}

export interface AppWindow {
  readonly name: string
  readonly closed: Promise<void>
  readonly focused: boolean
  /** Ordered; false when there is no page to take it. */
  send(channel: string, ...args: unknown[]): boolean
  state(): Promise<WindowState>
  setState(state: WindowState): Promise<void>
  bounds(): Promise<Bounds>
  setBounds(bounds: Partial<Bounds>): Promise<void>
  setZoom(factor: number): Promise<void>
  focus(): Promise<void>
  close(): Promise<void>
  /** From now on only `close` closes it; whoever else wants to is told. */
  hold(onWish: () => void): void
  reload(options?: { force?: boolean }): Promise<void>
  toggleDevTools(): Promise<void>
  emulate(options: { touch?: boolean; scheme?: 'light' | 'dark' | null }): Promise<boolean>
  on(event: 'focus' | 'blur' | 'resize' | 'navigated', listener: () => void): Off
  /** The page asked to open an address that isn't ours. */
  on(event: 'openUrl', listener: (url: string) => void): Off
}

export interface GuestState {
  url: string
  title: string
  loading: boolean
  /** It crashed or didn't load: nothing is there that could load itself anew. */
  lost: boolean
  canGoBack: boolean
  canGoForward: boolean
}
export interface GuestCapture {
  data: Buffer
  width: number
  height: number
}
export interface GuestDialog {
  id: number
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  message: string
  defaultText: string
  /** The page that asks, which may be a frame in what is shown. */
  url: string
}
export interface GuestDownload {
  id: string
  name: string
  state: 'running' | 'done' | 'failed'
  received: number
  total: number | null
  /** Where it lies once it is done: among the person's downloads. */
  path: string | null
}
/**
 * An embedded page of the web, with cookies and a process of its own. The page makes it as an element
 * `<controlledframe partition="persist:browser" src="about:blank#g17,persist:browser">`, where 17 becomes its id.
 *
 * What comes with the events: `state` GuestState, `console` {level, text, source?}, `loadFailed` {url, error}, `openUrl`
 * {url, userGesture} for a window it wanted to open, `shortcut` the keys it left unused {key, code, ctrlKey, metaKey,
 * altKey, shiftKey}, `gone` nothing, after a crash, `dialog` GuestDialog, `dialogClosed` its id, `download` GuestDownload, `opened`
 * the GuestPage of an empty window that it opened and that was given a frame.
 */
export interface GuestPage {
  readonly id: number
  readonly partition: string
  readonly destroyed: Promise<void>
  state(): GuestState
  /** Settles when the page begins to show; an artifact's address is written with its scheme. */
  navigate(url: string): Promise<void>
  go(step: -1 | 1): Promise<void>
  reload(): Promise<void>
  stop(): Promise<void>
  /** `apart` runs it where the page's own scripts neither see nor disturb it. */
  evaluate(script: string, options?: { apart?: boolean }): Promise<unknown>
  /** What comes out, copied as its own JSON; as text where it has none. */
  evaluateToJson(script: string): Promise<unknown>
  capture(options?: {
    fullPage?: boolean
    maxWidth?: number
    /** Of the page, before it is made smaller. */
    maxHeight?: number
    quality?: number
  }): Promise<GuestCapture>
  answerDialog(id: number, accept: boolean, text?: string): Promise<void>
  /** True for the first file, and once for each time that the person has pressed something since. */
  mayGiveFile(): boolean
  cancelDownload(id: string): void
  openDevTools(): Promise<void>
  on(
    event:
      | 'state'
      | 'console'
      | 'loadFailed'
      | 'gone'
      | 'openUrl'
      | 'shortcut'
      | 'dialog'
      | 'dialogClosed'
      | 'download'
      | 'opened',
    listener: (detail: never) => void,
  ): Off
}
