import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { AppLogEntry } from '@/model/app/state.ts'

export const MAX_LOG_ENTRIES = 200

type NewEntry = Pick<AppLogEntry, 'level' | 'source' | 'message'>

/** Adds an entry to the log. If it repeats the last entry, increases that entry's count instead. */
export function appendAppLog({ logs }: Pick<AppState, 'logs'>, entry: NewEntry): void {
  const now = Date.now()
  const last = logs.at(-1)
  if (last && last.level === entry.level && last.source === entry.source && last.message === entry.message) {
    last.occurrenceCount++
    last.lastTimestamp = now
    return
  }
  logs.push({ id: crypto.randomUUID(), timestamp: now, lastTimestamp: now, occurrenceCount: 1, ...entry })
  if (logs.length > MAX_LOG_ENTRIES) logs.splice(0, logs.length - MAX_LOG_ENTRIES)
}

export const RESTARTING = "Orvo's backend is being restarted. Try again in a moment."

export interface FailureOptions {
  /** Summary, such as "Could not stage the changes". Only needed if the error itself doesn't say it. */
  what?: string
  silent?: boolean
}
export function recordError(
  state: Pick<AppState, 'logs' | 'error'>,
  source: string,
  error: unknown,
  { silent = false, what }: FailureOptions = {},
): void {
  const isAway = error instanceof Error && error.name === 'BackendUnavailableError'
  // While the backend restarts, its technical error doesn't help the user. The message names the failed action instead.
  const reason = what && isAway ? RESTARTING : toErrorMessage(error)
  const message = what ? `${what}: ${reason}` : reason
  appendAppLog(state, { level: 'error', source, message })
  if (!silent) state.error = message
}
