import { type BackendHealthSnapshot, createInitialBackendHealthSnapshot } from '@shared/backend-health.ts'

export interface AppLogEntry {
  id: string
  timestamp: number
  lastTimestamp: number
  occurrenceCount: number
  level: 'info' | 'warn' | 'error'
  source: string
  message: string
}

export interface UpdateState {
  status:
    | 'idle'
    | 'checking'
    | 'downloading'
    | 'restartRequired'
    | 'installing'
    | 'upToDate'
    | 'manual_update'
    | 'unsupported'
    | 'disabled'
    | 'error'
  supported: boolean
  /** Why updates aren't supported here; else empty. */
  unsupportedReason: string
  /** Download page for updates that must be installed manually. */
  downloadUrl: string | null
  availableVersion: string | null
  currentVersionText: string
  releaseNotes: string
  downloadedBytes: number
  totalBytes: number | null
  lastCheckedAt: string | null
  error: string
  dismissedVersionThisSession: string | null
}

export interface AppAreaState {
  ready: boolean
  /** True while the page waits for the backend or loads its data after the start. */
  initializing: boolean
  error: string
  logs: AppLogEntry[]
  /** Unsent texts whose form no longer exists. They are shown until the person dismisses them. */
  keptTexts: string[]
  backendHealth: BackendHealthSnapshot
  backendRecovering: boolean
  /** Number of the backend process whose data was loaded. After a restart it is higher, and the data is loaded again. */
  backendRecoveredGeneration: number
  update: UpdateState
}

function defaultUpdateState(): UpdateState {
  return {
    status: 'idle',
    supported: false,
    unsupportedReason: '',
    downloadUrl: null,
    availableVersion: null,
    currentVersionText: '',
    releaseNotes: '',
    downloadedBytes: 0,
    totalBytes: null,
    lastCheckedAt: null,
    error: '',
    dismissedVersionThisSession: null,
  }
}

export function defaultAppAreaState(): AppAreaState {
  return {
    ready: false,
    initializing: false,
    error: '',
    logs: [],
    keptTexts: [],
    backendHealth: createInitialBackendHealthSnapshot(),
    backendRecovering: false,
    backendRecoveredGeneration: 0,
    update: defaultUpdateState(),
  }
}
