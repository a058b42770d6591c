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

/** All channels between page and host. */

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
  /** Name and version of the program that shows the page. */
  shell: string
  browser: string
  node: string
  platform: string
  arch: string
  osRelease: string
  commit?: string
  buildDate?: string
  channel?: string
  homepage?: string
}

export interface NotificationRequest {
  title: string
  body: string
  /** Passed back when the notification is clicked. */
  target?: unknown
  urgency?: NotificationUrgency
}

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
  /** Shows a notification of the desktop. Returns false if only the page can show notifications. */
  'notification:show': (request: NotificationRequest) => boolean
  'opener:openExternal': (url: string) => void
  'updates:getStatus': () => UpdateStatus
  'updates:check': () => UpdateStatus
  'updates:install': () => UpdateStatus
  'screenshot:setGlobalShortcut': (accelerator: string | null) => null
  /** Connects an embedded page with the page's own id for it, and loads the address unless it is empty. */
  'browser-view:attach': (browserId: string, guestId: number, url: string) => BrowserViewState
  'browser-view:act': (browserId: string, action: BrowserViewAction) => BrowserViewActionResult
  'window:isMaximized': () => boolean
  'window:isFullscreen': () => boolean
  'window:minimize': () => void
  'window:toggleMaximize': () => void
  'window:close': () => void
  /** The page's answer to `window:closeRequested`. "asks" means that the person has to decide. */
  'window:answerClose': (answer: 'asks' | 'closes' | 'stays') => void
  'window:setFullscreen': (on: boolean) => void
  'window:isFocused': () => boolean
  'window:setZoomFactor': (factor: number) => void
  'window:setNativeTheme': (source: 'dark' | 'light' | 'system') => void
  'window:reload': () => void
  'window:toggleDevTools': () => void
  'window:setTouchEmulation': (enabled: boolean) => boolean
}

export interface BridgeEvents {
  /** `data` holds binary data that belongs into the payload as its `data`. */
  'backend:event': [frame: { event: string; payload?: unknown }, data?: Uint8Array]
  'backend:health': [BackendHealthSnapshot]
  'app:link': [url: string]
  'updates:status': [UpdateStatus]
  /** Whether another program had the focus. */
  'screenshot:activated': [fromOutside: boolean]
  'browser-view:state': [BrowserViewState]
  'browser-view:dialog': [PageDialog]
  /** The dialog was answered, or its page is gone. */
  'browser-view:dialog-closed': [{ browserId: string; id: number }]
  'browser-view:download': [PageDownload]
  'browser-view:shortcut': [GuestKeys & { browserId: string }]
  'artifact-view:open-external': [{ browserId: string | null; guestId: number; url: string }]
  'window:resized': []
  /** The person wants to close Orvo's window. */
  'window:closeRequested': []
  'window:focusChanged': [focused: boolean]
}

type Asked<C extends keyof BridgeRequests> = (
  ...args: Parameters<BridgeRequests[C]>
) => Promise<ReturnType<BridgeRequests[C]>>
type Subscribe<E extends keyof BridgeEvents> = (listener: (...args: BridgeEvents[E]) => void) => () => void

export interface PixelImage {
  /** 8 bits per channel, rows from top to bottom. */
  rgba: Uint8Array
  width: number
  height: number
}

/** How the window's buttons and its moving work, if the page draws the whole window. */
export interface WindowFrame {
  /** Number of buttons that the desktop draws over each upper corner. The page then draws none. */
  readonly cornerButtons: { readonly start: number; readonly end: number }
  /** Whether the page moves the window itself. Otherwise it only marks the regions for dragging. */
  readonly movedByPage: boolean
  /** False when the window is on no screen, so that nobody can see it. */
  readonly isShown: boolean
}

/** The object that the host provides to its pages as `window.sidecar`. */
export interface SidecarBridge {
  /** Set on a paired device. */
  readonly isRemote?: true
  readonly updates: {
    getStatus: Asked<'updates:getStatus'>
    check: Asked<'updates:check'>
    install: Asked<'updates:install'>
    onStatus: Subscribe<'updates:status'>
  }
  /** Only Orvo's own window can open the "About" window. */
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
  /** Position of the last click before the panes were loaded. */
  takeFirstPress?(): { x: number; y: number } | null
  readonly files: {
    /** The path of a dropped or picked file; null for files created in memory. */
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
  /** Present only where web pages can be embedded. */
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
