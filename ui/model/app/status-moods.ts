import type { AiThreadActivity } from '@shared/ai/thread-summary.ts'
import { hasPendingPlanReview } from '@shared/ai/session-status.ts'
import type { ScriptStatus } from '../settings/status-colors.ts'

export type StatusFaceMood = 'running' | 'done' | 'failed' | 'waiting' | 'idle' | 'plan' | 'brand'
/** How something ended that neither succeeded nor failed. Only the simple icons show this; the faces don't. */
export type StatusFaceKind = 'cancelled' | 'declined' | 'interrupted'

export const MOOD_LABELS: Record<StatusFaceMood, string> = {
  brand: 'Orvo',
  idle: 'Idle',
  running: 'Running',
  waiting: 'Needs you',
  done: 'Done',
  failed: 'Failed',
  plan: 'Plan ready',
}
export const STATUS_FACE_ICONS: Record<StatusFaceMood | StatusFaceKind, string> = {
  running: 'i-lucide-loader-circle',
  done: 'i-lucide-check',
  failed: 'i-lucide-x',
  waiting: 'i-lucide-triangle-alert',
  idle: 'i-lucide-dot',
  plan: 'i-lucide-map',
  brand: 'i-lucide-cat',
  cancelled: 'i-lucide-slash',
  declined: 'i-lucide-octagon-x',
  interrupted: 'i-lucide-pause',
}
export const SCRIPT_STATUS_MOODS: Record<ScriptStatus, StatusFaceMood> = {
  idle: 'idle',
  running: 'running',
  succeeded: 'done',
  failed: 'failed',
  stopped: 'idle',
}

export const AI_ACTIVITY_MOODS: Record<
  AiThreadActivity,
  { mood: StatusFaceMood; color: 'primary' | 'warning' | 'error' | 'success' }
> = {
  streaming: { mood: 'running', color: 'primary' },
  needsAttention: { mood: 'waiting', color: 'warning' },
  planReady: { mood: 'plan', color: 'warning' },
  error: { mood: 'failed', color: 'error' },
  completion: { mood: 'done', color: 'success' },
}
export function isAttentionActivity(activity: AiThreadActivity | null | undefined): boolean {
  return activity === 'needsAttention' || activity === 'planReady'
}
/** The kind of input for which a session is waiting. */
export function attentionActivityFor(session: Parameters<typeof hasPendingPlanReview>[0]): AiThreadActivity {
  return hasPendingPlanReview(session) ? 'planReady' : 'needsAttention'
}
