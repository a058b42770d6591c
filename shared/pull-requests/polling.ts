import type { ForgeAvailabilityKind } from './availability.ts'
import type { PullRequestName } from './pull-request-id.ts'
import type { PullRequestSummary } from './records.ts'

/** Kinds of data that a pane can have refreshed. */
export const PULL_REQUEST_DATA_FAMILIES = [
  'detail',
  'checks',
  'timeline',
  'commits',
  'reviewThreads',
  'diff',
  'actions',
] as const
export type PullRequestDataFamily = (typeof PULL_REQUEST_DATA_FAMILIES)[number]

/** How often the page reports again what it shows. After twice this time without a report, the backend forgets it. */
export const PULL_REQUEST_DEMAND_RENEW_MS = 600_000

export interface PullRequestPaneDemand extends PullRequestName {
  cwd: string
  families: PullRequestDataFamily[]
}

/** The state of polling the forges. Times are milliseconds since 1970. */
export interface PullRequestPollStatus {
  enabled: boolean
  /** End of a rate limit. */
  pausedUntilMs: number | null
  lastError: {
    kind: ForgeAvailabilityKind
    atMs: number
    message: string
    projectId: string
  } | null
  lastTickAtMs: number | null
  nextTickAtMs: number | null
}

/** Events of a project's pull requests, each reported once. All except "opened" concern the signed-in person. */
export const PULL_REQUEST_HAPPENINGS = [
  'opened',
  'reviewRequested',
  'checksFailed',
  'merged',
  'reviewSubmitted',
] as const
export type PullRequestHappening = (typeof PULL_REQUEST_HAPPENINGS)[number]
export interface PullRequestNews {
  projectId: string
  kind: PullRequestHappening
  pullRequest: PullRequestSummary
  /** True if the signed-in person has opened it. */
  isOwn: boolean
}
