// Conditions that wake a thread.

/** What a monitor watches. */
export type MonitorSource =
  | { type: 'time'; atMs?: number; delayMs?: number; cron?: string }
  | { type: 'threadTurn'; threadId: string; kind: 'finished' | 'failed' }
  | { type: 'threadStatus'; threadId: string; to: string | null }
  | { type: 'threadPending'; threadId: string; kind: string }
  | { type: 'threadMessage'; threadId: string }
  | { type: 'automation'; automationId: string | null; kind: string }
  | { type: 'process'; paneKey: string; kind: string; exitCode?: number }
  | { type: 'output'; paneKey: string; pattern: string }
  | { type: 'task'; taskId: string | null; projectId: string | null; kind: string; to: string | null }
  | { type: 'pullRequest'; projectId: string; number?: number; kind: string }

export interface AiMonitor {
  id: string
  label: string
  source: MonitorSource
  condition?: string | null
  status: 'active' | 'fired' | 'expired' | 'failed' | 'paused' | 'cancelled'
  ownerThreadId: string
  createdAtMs: number
  lastFiredAtMs?: number | null
  fires: number
  repeat: { type: 'once' | 'recurring'; maxFires?: number }
  expiresAtMs: number
  wakeOnExpiry: boolean
}

/** One time that a monitor woke a thread. */
export interface MonitorWake {
  kind: 'fired' | 'expired' | 'failed' | 'paused'
  monitorId: string
  label: string
  source: MonitorSource
  payload?: Record<string, unknown>
  status?: string
  fires?: number
  maxFires?: number
  expiresAtMs?: number
}
