import type { ForgeRef } from '../forge-refs.ts'
import type { PullRequestFilter } from './filters.ts'

export type ForgeAvailabilityKind =
  | 'ok'
  | 'signedOut'
  | 'unauthorized'
  | 'orgAccessRestricted'
  | 'ssoRequired'
  | 'insufficientScopes'
  | 'forbidden'
  | 'offline'
  | 'failed'
  | 'rateLimited'
  | 'notFound'

/** Whether a forge answers, and if not, why. */
export interface ForgeAvailability extends ForgeRef {
  projectId: string
  /** It concerns this one pull request. */
  number?: number
  /** It concerns this one list. */
  filter?: PullRequestFilter
  kind: ForgeAvailabilityKind
  message: string
  org?: string | null
  /** Opened to put it right; always http or https. */
  actionUrl?: string | null
  /** When a forge that had enough of us answers again. */
  retryAtMs?: number | null
  fetchedAtMs: number
}
