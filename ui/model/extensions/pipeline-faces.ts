/*
 * Translates pipeline states into what the interface shows: a face with a mood, a colour status
 * and a label, or a short text with counts. Runs, rows and channels take their faces from the same
 * table, so a status looks the same in all three. The texts leave out counts of zero.
 */
import type { PipelineChannel } from '@shared/extensions/permissions.ts'
import type {
  PipelineChannelState,
  PipelineCounts,
  PipelineRow,
  PipelineRun,
  PipelineRunStatus,
  UnavailableReason,
} from '@shared/extensions/pipelines.ts'
import type { StatusFaceMood } from '../app/status-moods.ts'
import type { ScriptStatus } from '../settings/status-colors.ts'

export const PIPELINE_CHANNELS: readonly PipelineChannel[] = ['ci', 'cd']
export const pipelineChannelLooks: Readonly<Record<PipelineChannel, { label: string; icon: string }>> = {
  ci: { label: 'Builds', icon: 'i-lucide-hammer' },
  cd: { label: 'Deployments', icon: 'i-lucide-rocket' },
}

export interface PipelineFace {
  mood: StatusFaceMood
  /** Status whose colour is used. */
  status: ScriptStatus
  dimmed?: boolean
  label: string
}
/**
 * Shared look of the faces that have no run status to show; each one adds its own label.
 */
const QUIET = { mood: 'idle', status: 'idle', dimmed: true } as const
const FACES: Readonly<Record<PipelineRunStatus, PipelineFace>> = {
  queued: { mood: 'waiting', status: 'running', label: 'Queued' },
  running: { mood: 'running', status: 'running', label: 'Running' },
  succeeded: { mood: 'done', status: 'succeeded', label: 'Succeeded' },
  failed: { mood: 'failed', status: 'failed', label: 'Failed' },
  cancelled: { mood: 'idle', status: 'stopped', label: 'Cancelled' },
  skipped: { mood: 'idle', status: 'stopped', label: 'Skipped' },
  neutral: { mood: 'idle', status: 'stopped', label: 'Neutral' },
  unknown: { ...QUIET, label: 'Unknown' },
}
const UNAVAILABLE: PipelineFace = { ...QUIET, label: 'Unavailable' }

export function pipelineRunFace({ stale, status }: PipelineRun): PipelineFace {
  // The data is outdated, so a run that was still active may have ended since.
  return FACES[stale && (status === 'queued' || status === 'running') ? 'unknown' : status]
}
/**
 * Health is checked first, so an unavailable row shows that even if it still has runs. Otherwise
 * only the first run counts, which means that `runs` must be ordered from newest to oldest.
 */
export function pipelineRowFace({ health, runs: [newest] }: PipelineRow): PipelineFace {
  if (health === 'unavailable') return UNAVAILABLE
  return newest ? pipelineRunFace(newest) : { ...QUIET, label: 'No runs' }
}
/**
 * An idle channel has no face, so callers must handle null.
 */
export function pipelineChannelFace(state: PipelineChannelState): PipelineFace | null {
  if (state === 'idle') return null
  return state === 'unavailable' ? UNAVAILABLE : FACES[state]
}

const REASONS: Readonly<Record<UnavailableReason, string>> = {
  auth: 'Sign-in needed',
  network: 'Network error',
  provider: 'Provider error',
  quota: 'Rate limited',
}
/**
 * Without a reason, the label is the one for a provider error.
 */
export const unavailableReasonLabel = (reason: UnavailableReason = 'provider') => REASONS[reason]

/**
 * Counts of 2 running and 0 failing give just "2 running".
 */
const parts = (counts: readonly (readonly [number, string])[]) =>
  counts.flatMap(([count, word]) => (count ? [`${count} ${word}`] : []))
/**
 * One running and three succeeded give "1 running · 3 ok". The text is empty if all four counts
 * are zero.
 */
export function formatCheckCounts({ failed, running, succeeded, unavailable }: PipelineCounts): string {
  return parts([
    [running, 'running'],
    [failed, 'failing'],
    [unavailable, 'unavailable'],
    [succeeded, 'ok'],
  ]).join(' · ')
}
export function pipelineButtonLabel(channel: PipelineChannel, counts: PipelineCounts | undefined): string {
  const { label } = pipelineChannelLooks[channel]
  if (!counts) return label
  const { failed, running, succeeded, total, unavailable } = counts
  // Successes are left out here because they are mentioned only when there is nothing else to
  // report: 1 failed and 9 succeeded builds give "Builds: 1 failing".
  const news = parts([
    [running, 'running'],
    [failed, 'failing'],
    [unavailable, 'unavailable'],
  ])
  if (news.length) return `${label}: ${news.join(', ')}`
  if (!succeeded) return `${label}: nothing reported`
  // Equal numbers give "all succeeded". With 3 of 5 succeeded and no other news, the label is
  // "Builds: 3 succeeded", since the total also covers the remaining two.
  return `${label}: ${succeeded === total ? 'all succeeded' : `${succeeded} succeeded`}`
}
