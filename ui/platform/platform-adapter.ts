import type { BackendHealthSnapshot } from '@shared/backend-health.ts'
import type {
  AboutHostInfo,
  FileFilter,
  NotificationUrgency,
  PixelImage,
  SidecarBridge,
  WindowFrame,
} from '@shared/bridge-channels.ts'
import type {
  CommandName,
  CommandPayload,
  CommandResult,
  EventName,
  EventPayload,
} from '@shared/contract/index.ts'
import type { ScreenshotCapture, ScreenshotCaptureMode } from '@shared/contract/screenshots.ts'
import type { UpdateStatus } from '@shared/update-types.ts'
import type { BrowserViewApi } from './guest-views.ts'
import type { InterestEvent, InterestFilter } from './interest-filters.ts'
import type { TerminalApi } from './terminal-api.ts'

export type Unsubscribe = () => void

export interface FileDialogOptions {
  filters?: FileFilter[]
  defaultPath?: string
}

export interface UpdateCheck {
  status: UpdateStatus
  available: boolean
  version?: string
  notes?: string
  downloadAndInstall: () => Promise<void>
}

/**
 * The only way for the page to reach the host program and the backend. Optional groups are missing if the host doesn't support
 * them.
 */
export interface PlatformAdapter {
  readonly app: {
    readonly isRemoteControlClient: boolean
    readonly hostPlatform: 'macos' | 'windows' | 'linux' | 'unknown'
    readonly keyboardShortcutProfile: 'desktop' | 'browser'
    /** Features that the backend supports. Null until that is known. */
    readonly backendCapabilities: string[] | null
    waitForBackendCapabilities: () => Promise<void>
    readonly hasBackend: boolean
    /** Orvo's version. On a phone, this is the computer's. */
    getVersion: () => Promise<string>
  }
  readonly backend: {
    invoke: <N extends CommandName>(command: N, payload?: CommandPayload<N>) => Promise<CommandResult<N>>
  }
  readonly events: {
    subscribe: <N extends EventName>(
      event: N,
      handler: (payload: EventPayload<N>) => void,
      options?: { filter?: InterestFilter },
    ) => Promise<Unsubscribe>
    updateFilter?: (event: InterestEvent, filter: InterestFilter, strict?: boolean) => Promise<void>
  }
  readonly terminal: TerminalApi
  readonly clipboard: {
    readText: () => Promise<string | null>
    writeText: (text: string) => Promise<void>
    writeImage: (image: PixelImage) => Promise<void>
    readImage: () => Promise<PixelImage | null>
  }
  readonly screenshot: {
    /** Whether the desktop has its own tool for selecting a part of the screen. */
    readonly compositorPicksRegion: boolean
    capture: (mode: ScreenshotCaptureMode, withoutWindow: boolean) => Promise<ScreenshotCapture>
    /** Registers a shortcut that works in all programs. Rejects if the system doesn't support that. */
    setGlobalShortcut: (binding: string | null, onPressed: (fromOutside: boolean) => void) => Promise<void>
  }
  readonly dialog: {
    openFile: (options?: FileDialogOptions) => Promise<string | null>
    openFolder: (options?: Pick<FileDialogOptions, 'defaultPath'>) => Promise<string | null>
    saveFile: (options?: FileDialogOptions) => Promise<string | null>
  }
  readonly notification: {
    readonly supported: boolean
    readonly runtimeDelivery: 'local' | 'serverPush'
    isPermissionGranted: () => Promise<boolean>
    requestPermission: () => Promise<boolean>
    show: (
      title: string,
      body: string,
      target?: unknown,
      options?: { urgency?: NotificationUrgency },
    ) => Promise<void>
    onClick: (handler: (target: unknown) => void) => Unsubscribe
  }
  readonly opener: {
    openExternalUrl: (url: string) => Promise<void>
    /** Handles links that other programs open. Links that have arrived earlier are passed to the handler immediately. */
    onAppLink: (handler: (url: string) => void) => Unsubscribe
  }
  readonly updater: {
    readonly supported: boolean
    check: () => Promise<UpdateCheck | null>
    getStatus?: () => Promise<UpdateStatus>
    subscribe?: (handler: (status: UpdateStatus) => void) => Unsubscribe
    install?: () => Promise<UpdateStatus>
  }
  readonly about?: { open: () => Promise<void>; getHostInfo: () => Promise<AboutHostInfo> }
  readonly files: SidecarBridge['files']
  readonly browserView?: BrowserViewApi
  readonly touchEmulation?: { setEnabled: (enabled: boolean) => Promise<boolean> }
  readonly window: WindowBridge
  readonly paths: {
    homeDir: () => Promise<string>
    /** Returns a URL from which the page can load a local file. */
    convertFileSrc: (path: string) => string
  }
  readonly backendHealth: {
    getSnapshot: () => BackendHealthSnapshot
    subscribe: (handler: (health: BackendHealthSnapshot) => void) => Unsubscribe
  }
  readonly connectivity: {
    /** Identifies the backend process. A new process has another identity. */
    readonly recoveryIdentity: string
    /** Calls the listener when the backend is ready: immediately if it is already, and again after each restart. */
    onReady: (listener: () => void) => Unsubscribe
  }
}

export interface WindowBridge {
  readonly frame: WindowFrame
  readonly supported: boolean
  readonly dragStrategy: 'app-region'
  readonly supportsZoom: boolean
  isMaximized: () => Promise<boolean>
  isFullscreen: () => Promise<boolean>
  isFocused: () => Promise<boolean>
  minimize: () => Promise<void>
  toggleMaximize: () => Promise<void>
  close: () => Promise<void>
  answerClose: SidecarBridge['window']['answerClose']
  onCloseRequested: (handler: () => void) => Unsubscribe
  quit: () => Promise<void>
  reload: () => Promise<void>
  toggleDevTools: () => Promise<void>
  setFullscreen: (on: boolean) => Promise<void>
  setZoomFactor: (factor: number) => Promise<void>
  setNativeColorScheme: (source: 'dark' | 'light' | 'system') => Promise<void>
  onResized: (handler: () => void) => Unsubscribe
  onFocusChanged: (handler: (focused: boolean) => void) => Unsubscribe
}
