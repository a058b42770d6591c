import { type BackendHealthSnapshot, createInitialBackendHealthSnapshot } from '@shared/backend-health.ts'

export interface AppLogEntry {
  id: string
  timestamp: number
  /** Of the latest occurrence. */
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
  /** Why there are no updates here; empty when there are. */
  unsupportedReason: string
  /** Where to get an update that has to be installed by hand. */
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

/** Start-up, the backend's condition and what the application says of itself. */
export interface AppAreaState {
  /** The first load has finished. */
  ready: boolean
  /** A start is waiting for the backend or loading. */
  initializing: boolean
  /** The current error message; empty when there is none. */
  error: string
  logs: AppLogEntry[]
  /** What somebody wrote where it has no place any more, until they put it away. */
  keptTexts: string[]
  backendHealth: BackendHealthSnapshot
  backendRecovering: boolean
  /** The last backend generation whose data is loaded. */
  backendRecoveredGeneration: number
  update: UpdateState
}

export function defaultUpdateState(): UpdateState {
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
