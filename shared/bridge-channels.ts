import type { BackendHealthSnapshot } from './backend-health.ts'
import type {
  BrowserViewAction,
  BrowserViewActionResult,
  BrowserViewState,
  GuestKeys,
  PageDialog,
  PageDownload,
} from './browser-views.ts'
import type { UpdateStatus } from './update-types.ts'

/** The complete set of ways in which page and host act on each other. */

export interface FileFilter {
  name: string
  /** Without the dot. */
  extensions: string[]
}
export interface OpenDialogOptions {
  directory?: boolean
  multiple?: boolean
  filters?: FileFilter[]
  defaultPath?: string
}
export type SaveDialogOptions = Pick<OpenDialogOptions, 'filters' | 'defaultPath'>

export type NotificationUrgency = 'low' | 'normal' | 'high'

export interface AboutHostInfo {
  appVersion: string
  /** Versions of what hosts the page. */
  shell: string
  browser: string
  node: string
  platform: string
  arch: string
  osRelease: string
  commit?: string
  buildDate?: string
  channel?: string
  /** The project's own page, where the build names one. */
  homepage?: string
}

export interface NotificationRequest {
  title: string
  body: string
  /** Comes back with a click. */
  target?: unknown
  urgency?: NotificationUrgency
}

/** Requests: arguments and answer of each channel. */
export interface BridgeRequests {
  'backend:invoke': (request: { command: string; payload?: unknown }) => unknown
  'backend:get-health': () => BackendHealthSnapshot
  'app:getVersion': () => string
  'app:quit': () => void
  'app-links:take': () => string[]
  'about:open': () => void
  'about:getHostInfo': () => AboutHostInfo
  'dialog:open': (options: OpenDialogOptions) => string[] | null
  'dialog:save': (options: SaveDialogOptions) => string | null
  /** False where only the page can show one. */
  'notification:show': (request: NotificationRequest) => boolean
  'opener:openExternal': (url: string) => void
  'updates:getStatus': () => UpdateStatus
  'updates:check': () => UpdateStatus
  'updates:install': () => UpdateStatus
  'screenshot:setGlobalShortcut': (accelerator: string | null) => null
  /** Makes an embedded page known by a name of the page's own, and loads the address into it unless there is none. */
  'browser-view:attach': (browserId: string, guestId: number, url: string) => BrowserViewState
  'browser-view:act': (browserId: string, action: BrowserViewAction) => BrowserViewActionResult
  'window:isMaximized': () => boolean
  'window:isFullscreen': () => boolean
  'window:minimize': () => void
  'window:toggleMaximize': () => void
  'window:close': () => void
  /** What comes of `window:closeRequested`; "asks" says that the person decides. */
  'window:answerClose': (answer: 'asks' | 'closes' | 'stays') => void
  'window:setFullscreen': (on: boolean) => void
  'window:isFocused': () => boolean
  'window:setZoomFactor': (factor: number) => void
  'window:setNativeTheme': (source: 'dark' | 'light' | 'system') => void
  'window:reload': () => void
  'window:toggleDevTools': () => void
  'window:setTouchEmulation': (enabled: boolean) => boolean
}

/** Events to the page: their arguments. */
export interface BridgeEvents {
  /** With bytes that belong into the payload as its `data`. */
  'backend:event': [frame: { event: string; payload?: unknown }, data?: Uint8Array]
  'backend:health': [BackendHealthSnapshot]
  'app:link': [url: string]
  'updates:status': [UpdateStatus]
  /** Whether another program was in front. */
  'screenshot:activated': [fromOutside: boolean]
  'browser-view:state': [BrowserViewState]
  'browser-view:dialog': [PageDialog]
  /** Answered, or gone with its page. */
  'browser-view:dialog-closed': [{ browserId: string; id: number }]
  'browser-view:download': [PageDownload]
  'browser-view:shortcut': [GuestKeys & { browserId: string }]
  'artifact-view:open-external': [{ browserId: string | null; guestId: number; url: string }]
  'window:resized': []
  /** Somebody wants to close Orvo. */
  'window:closeRequested': []
  'window:focusChanged': [focused: boolean]
}

type Asked<C extends keyof BridgeRequests> = (
  ...args: Parameters<BridgeRequests[C]>
) => Promise<ReturnType<BridgeRequests[C]>>
type Subscribe<E extends keyof BridgeEvents> = (listener: (...args: BridgeEvents[E]) => void) => () => void

export interface PixelImage {
  /** 8 bits a channel, rows from the top. */
  rgba: Uint8Array
  width: number
  height: number
}

/** Who draws the window's buttons and moves it, where the page draws the whole window. */
export interface WindowFrame {
  /** How many buttons the desktop has drawn over each upper corner; the page then draws none of its own. */
  readonly cornerButtons: { readonly start: number; readonly end: number }
  /** The page moves the window; else the regions do that it marks for it. */
  readonly movedByPage: boolean
  /** False without a screen, where nobody sits before the window. */
  readonly isShown: boolean
}

/** The one object that the host gives its pages, as `window.sidecar`. */
export interface SidecarBridge {
  /** The page is shown on a paired device. */
  readonly isRemote?: true
  readonly updates: {
    getStatus: Asked<'updates:getStatus'>
    check: Asked<'updates:check'>
    install: Asked<'updates:install'>
    onStatus: Subscribe<'updates:status'>
  }
  /** Only Orvo itself has a window for it. */
  readonly about?: { open: Asked<'about:open'>; getHostInfo: Asked<'about:getHostInfo'> }
  readonly platform: string
  invoke(command: string, payload?: unknown): Promise<unknown>
  onEvent(listener: (event: string, payload: unknown) => void): () => void
  onHealth(listener: (health: BackendHealthSnapshot) => void): () => void
  getHealth: Asked<'backend:get-health'>
  getVersion: Asked<'app:getVersion'>
  showNotification(
    title: string,
    body: string,
    target?: unknown,
    options?: { urgency?: NotificationUrgency },
  ): Promise<void>
  /** The names of the keys that were typed before the page could hear any; it hears them itself from now on. */
  takeFirstKeys?(): string[]
  /** Where the person pressed last before there were panes to hear it. */
  takeFirstPress?(): { x: number; y: number } | null
  readonly files: {
    /** The path of a dropped or picked file; null for files made in memory. */
    getPathForFile(file: File): Promise<string | null>
  }
  readonly screenshot: {
    setGlobalShortcut: Asked<'screenshot:setGlobalShortcut'>
    onActivated: Subscribe<'screenshot:activated'>
  }
  readonly clipboard: {
    readText(): Promise<string>
    writeText(text: string): Promise<void>
    writeImage(rgba: Uint8Array, width: number, height: number): Promise<void>
    readImage(): Promise<PixelImage | null>
  }
  readonly dialog: { open: Asked<'dialog:open'>; save: Asked<'dialog:save'> }
  openExternal: Asked<'opener:openExternal'>
  readonly appLinks: { takePending: Asked<'app-links:take'>; onLink: Subscribe<'app:link'> }
  /** Present only where embedded guest pages exist. */
  readonly browserView?: {
    attach: Asked<'browser-view:attach'>
    act: Asked<'browser-view:act'>
    onState: Subscribe<'browser-view:state'>
    onDialog: Subscribe<'browser-view:dialog'>
    onDialogClosed: Subscribe<'browser-view:dialog-closed'>
    onDownload: Subscribe<'browser-view:download'>
    onShortcut: Subscribe<'browser-view:shortcut'>
    onArtifactOpenExternal: Subscribe<'artifact-view:open-external'>
  }
  readonly window: {
    readonly frame: WindowFrame
    isMaximized: Asked<'window:isMaximized'>
    isFullscreen: Asked<'window:isFullscreen'>
    minimize: Asked<'window:minimize'>
    toggleMaximize: Asked<'window:toggleMaximize'>
    close: Asked<'window:close'>
    answerClose: Asked<'window:answerClose'>
    onCloseRequested: Subscribe<'window:closeRequested'>
    setFullscreen: Asked<'window:setFullscreen'>
    isFocused: Asked<'window:isFocused'>
    setZoomFactor: Asked<'window:setZoomFactor'>
    setNativeTheme: Asked<'window:setNativeTheme'>
    reload: Asked<'window:reload'>
    toggleDevTools: Asked<'window:toggleDevTools'>
    quit: Asked<'app:quit'>
    setTouchEmulation: Asked<'window:setTouchEmulation'>
    onResized: Subscribe<'window:resized'>
    onFocusChanged: Subscribe<'window:focusChanged'>
  }
}

declare global {
  interface Window {
    readonly sidecar?: SidecarBridge
  }
}
