export type UpdateState =
  | 'idle'
  | 'checking'
  | 'downloading'
  | 'downloaded'
  | 'up_to_date'
  | 'manual_update'
  | 'unsupported'
  | 'disabled'
  | 'error'

export interface UpdateStatus {
  state: UpdateState
  /** Whether this installation can update itself. */
  supported: boolean
  version: string | null
  percent: number | null
  message: string | null
  lastCheckedAt: string | null
  notes?: string
  /** Page for a manual download. */
  url?: string
  downloadedBytes?: number
  totalBytes?: number | null
}
