/*
 * Describes what a monitor can wait for, the monitor itself and the wake it causes, and turns
 * loosely typed input into a valid source. The parser reads fields through small helpers that trim
 * and convert them, then builds a new object for the given type, so unknown fields are left
 * behind. Sources tied to a thread, pane or project are refused without its id.
 */
import type { PullRequestName } from '../pull-requests/pull-request-id.ts'
import { isPlainRecord, trimmedOrAbsent, finiteNumberOrUndefined } from '../value-coercers.ts'

// Conditions that wake a thread.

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
  | ({ type: 'pullRequest'; projectId: string; kind: string } & Partial<PullRequestName>)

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

/** An occasion on which a monitor woke its thread. */
export interface MonitorWake {
  /**
   * Only these states come with a wake; a monitor can also be active or cancelled, which wakes
   * nobody.
   */
  kind: 'fired' | 'expired' | 'failed' | 'paused'
  monitorId: string
  label: string
  source: MonitorSource
  /** The agent checks this when it is woken. */
  condition?: string | null
  payload?: Record<string, unknown>
  status?: string
  fires?: number
  maxFires?: number
  expiresAtMs?: number
}

/** Parses a source written by an agent; null if something is missing. */
export function normalizeMonitorSource(value: unknown): MonitorSource | null {
  if (!isPlainRecord(value)) return null
  // Reads a field as text. A number is accepted too, so a threadId of 12 becomes "12", and an
  // unusable field becomes an empty string, which the checks below treat as missing.
  const text = (key: string) => {
    const field = value[key]
    return typeof field === 'number' ? String(field) : (trimmedOrAbsent(field) ?? '')
  }
  // Turns an empty text into null, for fields whose type allows null.
  const orNull = (key: string) => text(key) || null
  const { type } = value
  // The names must stay in the same order as the variables, since the cast hides a mix-up from the
  // compiler.
  const [threadId, paneKey, projectId, kind] = ['threadId', 'paneKey', 'projectId', 'kind'].map(text) as [
    string,
    string,
    string,
    string,
  ]
  switch (type) {
    case 'time':
      return {
        type,
        atMs: finiteNumberOrUndefined(value.atMs),
        delayMs: finiteNumberOrUndefined(value.delayMs),
        cron: text('cron') || undefined,
      }
    // Any kind but "failed" counts as "finished", including a missing one.
    case 'threadTurn':
      return threadId ? { type, threadId, kind: kind === 'failed' ? kind : 'finished' } : null
    case 'threadStatus':
      return threadId ? { type, threadId, to: orNull('to') } : null
    // Without a kind, the source gets "any".
    case 'threadPending':
      return threadId ? { type, threadId, kind: kind || 'any' } : null
    case 'threadMessage':
      return threadId ? { type, threadId } : null
    case 'automation':
      return { type, automationId: orNull('automationId'), kind }
    // The pane is required, but kind may end up empty and exitCode undefined.
    case 'process':
      return paneKey ? { type, paneKey, kind, exitCode: finiteNumberOrUndefined(value.exitCode) } : null
    case 'output':
      return paneKey ? { type, paneKey, pattern: text('pattern') } : null
    case 'task':
      return { type, taskId: orNull('taskId'), projectId: orNull('projectId'), kind, to: orNull('to') }
    // Forge and instance are kept only together with a repository name. Without that name the
    // spread adds no fields at all.
    case 'pullRequest':
      return projectId
        ? {
            type,
            projectId,
            number: finiteNumberOrUndefined(value.number),
            kind,
            // The backend adds the repository to which the number belongs.
            ...(text('repoFullName') && {
              repoFullName: text('repoFullName'),
              forge: orNull('forge'),
              instance: orNull('instance'),
            }),
          }
        : null
    // An unknown or missing type ends here, so callers must handle null.
    default:
      return null
  }
}
