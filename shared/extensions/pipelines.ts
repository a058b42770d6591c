/*
 * Describes builds and deployments at three levels: single runs, rows that hold the latest runs,
 * and summaries that count by channel, provider and project. Lists of rows are requested with a
 * query and come back in pages, while a summary covers several channels at once.
 */
import type { PipelineChannel } from './permissions.ts'

/**
 * The type below is derived from this list, so a status added here is also allowed in
 * `PipelineRun`.
 */
export const RUN_STATUSES = [
  'queued',
  'running',
  'succeeded',
  'failed',
  'cancelled',
  'skipped',
  'neutral',
  'unknown',
] as const
export type PipelineRunStatus = (typeof RUN_STATUSES)[number]

export interface PipelineRun {
  runId: string
  title: string
  status: PipelineRunStatus
  stale: boolean
  createdAtMs: number
  startedAtMs?: number
  finishedAtMs?: number
  /** The extension's pane that shows the run. */
  paneId?: string
  url?: string
  ref?: { branch?: string; commit?: string }
  environment?: string
  detail?: string
}
export type UnavailableReason = 'auth' | 'network' | 'provider' | 'quota'

/** A build or deployment with its latest runs. */
export interface PipelineRow {
  key: string
  label: string
  provider: { installationId: string; name: string; icon?: string }
  /**
   * Null is possible here but not in the query's `projectId`, so a query can't ask for just the
   * rows without a project.
   */
  projectId: string | null
  linkId?: string
  /** Newest first. */
  runs: PipelineRun[]
  lastAtMs: number
  health: 'ok' | 'unavailable'
  /**
   * The type doesn't tie this to `health`, so code that shows an unavailable row must cope with a
   * missing reason.
   */
  unavailableReason?: UnavailableReason
  stale: boolean
}

export interface PipelineCounts {
  total: number
  running: number
  failed: number
  unavailable: number
  succeeded: number
}
/**
 * "idle" has no counter of its own in `PipelineCounts`.
 */
export type PipelineChannelState = 'running' | 'failed' | 'succeeded' | 'unavailable' | 'idle'
export interface PipelineChannelSummary {
  channel: PipelineChannel
  state: PipelineChannelState
  counts: PipelineCounts
  /** Rows that failed, are running or can't be reached. */
  attention: PipelineRow[]
  providers: { key: string; provider: { name: string; icon?: string }; counts: PipelineCounts }[]
  projects: { projectId: string | null; counts: PipelineCounts }[]
}
export interface PipelinesSummary {
  revision: number
  channels: PipelineChannelSummary[]
}

export interface PipelinesQuery {
  channel: PipelineChannel
  projectId?: string
  status?: 'all' | 'attention'
  query?: string
  cursor?: string
  limit?: number
}
export interface PipelinesPage {
  rows: PipelineRow[]
  total: number
  nextCursor?: string
}
