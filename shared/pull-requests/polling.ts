import type { ForgeAvailabilityKind } from './availability.ts'
import type { PullRequestSummary } from './records.ts'

/** What a pane can ask to be kept fresh. */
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

/** The page says again what it shows; what it didn't repeat for twice as long is forgotten. */
export const PULL_REQUEST_DEMAND_RENEW_MS = 600_000

export interface PullRequestPaneDemand {
  cwd: string
  number: number
  families: PullRequestDataFamily[]
}

/** How the regular look at the forges goes. Times are milliseconds since 1970. */
export interface PullRequestPollStatus {
  enabled: boolean
  /** A forge had enough of us until then. */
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

/** News of a project's pull requests, told once. All but the first concern the signed-in person. */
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
}
