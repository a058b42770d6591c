import type { ForgeRef } from '../forge-refs.ts'
import type { PullRequestFilter } from './filters.ts'

export type ForgeAvailabilityKind =
  | 'ok'
  | 'signedOut'
  /** Nothing tells which of the person's accounts the project uses. */
  | 'undecided'
  | 'unauthorized'
  | 'orgAccessRestricted'
  | 'ssoRequired'
  | 'insufficientScopes'
  | 'forbidden'
  | 'offline'
  | 'failed'
  | 'rateLimited'
  | 'notFound'

/** Whether a forge can be used, and if not, why. */
export interface ForgeAvailability extends ForgeRef {
  projectId: string
  /** Both are set if the problem concerns a single pull request. */
  repoFullName?: string
  number?: number
  /** Set if the problem concerns a single list. */
  filter?: PullRequestFilter
  kind: ForgeAvailabilityKind
  message: string
  org?: string | null
  /** Page where the person can fix the problem. Always http or https. */
  actionUrl?: string | null
  /** When a rate limit ends. */
  retryAtMs?: number | null
  fetchedAtMs: number
}
