/** Interface between the desktop layer and the rest of the host, independent of the browser's protocol. */

export type Off = () => void

/** Schemes that the application serves itself. */
export type Scheme = 'app' | 'asset' | 'file' | 'orvo-artifact' | 'orvo-ext'
/** The sender of a request. `origin` uses the schemes above. */
export interface Initiator {
  kind: 'window' | 'frame' | 'guest' | 'unknown'
  origin: string
}
export type SchemeHandler = (request: Request, from: Initiator) => Response | Promise<Response>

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

/** Messaging between page and host, available to the preload script. It exists only in the main frame of our own windows. */
export interface PageTransport {
  /** Rejects with the host's message after the prefix "Error invoking remote method '<channel>': <name>: ". */
  request(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: never[]) => void): Off
  /** Path of a dropped or picked file; null for files created in memory. */
  filePath: (file: File) => Promise<string | null>
}

export interface RuntimeFeatures {
  guestPages: boolean
  /** Number of window buttons that the browser draws over each upper corner of the page. */
  cornerButtons: { start: number; end: number }
}
export interface Runtime {
  readonly features: RuntimeFeatures
  readonly browserVersion: string
  openWindow(options: {
    name: string
    path: string
    /** Null leaves the window where it opens. */
    size: Bounds | null
    /** On a smaller screen, the window can be as small as the screen. */
    minimum?: { width: number; height: number }
    /** The window always has the minimum size. */
    isFixed?: boolean
  }): Promise<AppWindow>
  /** Registers the handler of a channel for all windows; a thrown error rejects the page's request. */
  handle(channel: string, answer: (from: AppWindow, ...args: never[]) => unknown): void
  guest(id: number): GuestPage | undefined
  onGuest(listener: (guest: GuestPage) => void): Off
  /** Call before quitting, so that the person is still signed in to web pages after the next start. */
  keepSignIns(): Promise<void>
  /** WebSocket URL for tests; only in test mode. */
  testEndpoint(): Promise<string>
  quit(): Promise<void>
  readonly exited: Promise<number | null>
}

export interface AppWindow {
  readonly name: string
  readonly closed: Promise<void>
  readonly focused: boolean
  /** Sends a message in order; false if there is no page. */
  send(channel: string, ...args: unknown[]): boolean
  state(): Promise<WindowState>
  setState(state: WindowState): Promise<void>
  bounds(): Promise<Bounds>
  setBounds(bounds: Partial<Bounds>): Promise<void>
  setZoom(factor: number): Promise<void>
  focus(): Promise<void>
  close(): Promise<void>
  /** Keeps others from closing the window. `onWish` is called when they try; only `close` still works. */
  hold(onWish: () => void): void
  reload(options?: { force?: boolean }): Promise<void>
  toggleDevTools(): Promise<void>
  emulate(options: { touch?: boolean; scheme?: 'light' | 'dark' | null }): Promise<boolean>
  on(event: 'focus' | 'blur' | 'resize' | 'navigated', listener: () => void): Off
  /** The page tried to open an external URL. */
  on(event: 'openUrl', listener: (url: string) => void): Off
}

export interface GuestState {
  url: string
  title: string
  loading: boolean
  /** The page crashed or failed to load, so it can't reload itself. */
  lost: boolean
  /** True if something was entered in the page since it was loaded. */
  written: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** Origins of the sites from which the page couldn't load, because its policy doesn't allow them. Only for artifacts. */
  blockedSites?: readonly string[]
}
export interface GuestCapture {
  data: Buffer
  width: number
  height: number
}
export interface GuestDialog {
  id: number
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'signIn'
  message: string
  defaultText: string
  /** URL of the page or nested frame that opened the dialog. */
  url: string
}
export interface GuestDownload {
  id: string
  name: string
  state: 'running' | 'done' | 'failed'
  received: number
  total: number | null
  /** Final path in the download folder; null until the download is complete. */
  path: string | null
}
/**
 * An embedded web page, with cookies and a process of its own. Our page creates it as an element
 * `<controlledframe partition="persist:browser" src="about:blank#g17,persist:browser">`, where 17 becomes its id.
 *
 * Events and their details:
 * - `state`: GuestState
 * - `console`: {level, text, source?}
 * - `loadFailed`: {url, error}
 * - `openUrl`: {url, userGesture}, when the page tried to open a window
 * - `shortcut`: {key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey}, a shortcut that the page didn't use
 * - `gone`: nothing, after a crash
 * - `dialog`: GuestDialog; `dialogClosed`: its id
 * - `download`: GuestDownload
 * - `opened`: the GuestPage of a popup that was given a frame
 */
export interface GuestPage {
  readonly id: number
  readonly partition: string
  readonly destroyed: Promise<void>
  state(): GuestState
  /** Resolves when the page begins to load. Artifacts are given with their scheme. */
  navigate(url: string): Promise<void>
  go(step: -1 | 1): Promise<void>
  /** Ends the page's process if the page doesn't answer, as it couldn't be loaded again otherwise. Returns whether it did. */
  endIfHung(): Promise<boolean>
  reload(): Promise<void>
  stop(): Promise<void>
  /** `apart`: runs in an isolated world, separate from the page's scripts. */
  evaluate(script: string, options?: { apart?: boolean }): Promise<unknown>
  /** The result as JSON, or as a string if it can't be serialized. */
  evaluateToJson(script: string): Promise<unknown>
  capture(options?: {
    fullPage?: boolean
    maxWidth?: number
    /** Limits the height of the captured part, before it is scaled. */
    maxHeight?: number
    quality?: number
  }): Promise<GuestCapture>
  /** For a sign-in, `text` is the user name. */
  answerDialog(id: number, accept: boolean, text?: string, password?: string): Promise<void>
  /** Whether a download may start: the first one, and another one after each click or key. */
  mayGiveFile(): boolean
  cancelDownload(id: string): void
  /** Closes a popup, unless the person wants to keep what they have changed there. */
  closeWindow(): Promise<void>
  /** Whether the page has opened a window shortly after a click or key since this was last asked. */
  takeWindowWish(): boolean
  /** Whether the page may open a tab: one after each click or key, as it could fill the window with tabs otherwise. */
  mayOpenTab(): boolean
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
