import type { ForgeRef } from '../forge-refs.ts'

/** A forge as the page refers to it. Some of them can't be connected yet. */
export interface ForgeOrigin {
  forge: string
  instance: string
}

/** A person's account at a forge. Its token never leaves the backend. */
export interface ForgeAccount extends ForgeRef {
  login: string
  /** A sign-in in Orvo, the login of the forge's command-line client, or a pasted token. */
  source: 'oauth' | 'cli' | 'pat'
  avatarUrl?: string | null
  /** The token's error. */
  error?: string | null
  /** The projects that use this account. Only given where the person has several accounts at the forge. */
  projectIds?: string[]
}
/** Names an account by its login. Without a login, the first account at that forge is meant. */
export type NamedForgeAccount = ForgeOrigin & { login?: string }

export interface ForgeTokenHint {
  /** An app password also needs a user name. */
  secretKind: 'token' | 'app_password'
  scopes: string[]
  tokenPageUrl?: string | null
  tokenPageSite?: string | null
  /** Whether the page opens with name and scopes filled in. */
  prefilled: boolean
  /** Instructions if there is no page to open. */
  manualLocation?: string | null
  usernameLabel?: string | null
  tokenLabel?: string | null
}

/** The forge server found at an address that a person typed. */
export interface ForgeInstanceProbe {
  status: 'found' | 'otherForge' | 'unrecognized' | 'unreachable' | 'invalid'
  /** The forge that was found, or else the requested one. */
  forge: string
  /** The host, with its port unless that is the usual one. */
  instance: string
  /** Why an address is invalid. */
  inputError?: 'empty' | 'insecure' | 'credentials' | 'malformed' | null
  /** Why the server could not be reached. */
  reason?: string | null
}

/** The result of checking a token, which is kept under this id until it is added or discarded. */
export interface ForgeAccountCheck {
  checkId: string
  /** After "unreachable" and "failed" the check can be repeated. */
  status: 'ok' | 'rejected' | 'unreachable' | 'failed' | 'missingScopes'
  /** Why the forge couldn't be asked, in a sentence for the person. */
  reason?: string
  missingScopes: string[]
  /** Null if the forge doesn't report them. */
  grantedScopes: string[] | null
  login: string | null
  name: string | null
  avatarUrl: string | null
}

/** The sign-in at GitHub's public host. */
export interface GitHubAuthStatus {
  authenticated: boolean
  login?: string | null
  avatarUrl?: string | null
  /** The source of the used token: Orvo's sign-in, or the command-line client. */
  source?: 'oauth' | 'cli'
  error?: string | null
  scopes: string[]
  missingScopes: string[]
  clientId?: string | null
  /** Signing in requires a client id. */
  clientIdConfigured: boolean
  oauthConnected: boolean
  cliLogin?: string | null
  cliOrgs: string[]
}

/** A sign-in that waits until the person has entered its code at GitHub. */
export interface GitHubDeviceFlow {
  deviceCode: string
  userCode: string
  verificationUri: string
  verificationUriComplete?: string | null
  intervalSeconds: number
  expiresAt: string | null
}

/** Capabilities of a forge that the page checks. */
export const FORGE_CAPABILITY_KEYS = [
  'threads.reactions',
  'threads.react',
  'threads.viewedFiles',
  'threads.closingIssues',
  'threads.resolveReviewThread',
  'threads.updateComment',
  'threads.deleteComment',
  'threads.setLabels',
  'threads.setAssignees',
  'threads.requestReview',
  'threads.removeReviewRequest',
  'attachments.upload',
  'attachments.fetch',
  'repos.labels',
  'repos.assignableUsers',
  'checks.rerun',
  'checks.required',
  'ci.rerunFailed',
] as const
export type ForgeCapabilityKey = (typeof FORGE_CAPABILITY_KEYS)[number]

/** The forge's own terms, if they differ from "pull request" and "#". */
export interface ForgeTerminology {
  pullRequestNoun?: string
  pullRequestPrefix?: string
  issuePrefix?: string
}
export type ForgeLinkKind = 'repo' | 'issue' | 'pullRequest' | 'commit'
/** Web addresses with the placeholders {owner}, {name}, {number} and {sha}. */
export type ForgeLinks = Partial<Record<ForgeLinkKind, string>>

export interface ForgeCapabilities {
  /** "emulated" means that Orvo does it in place of the forge. Missing capabilities aren't supported. */
  support: Partial<Record<ForgeCapabilityKey, boolean | 'emulated'>>
  terminology?: ForgeTerminology
  links: ForgeLinks
}

export interface ForgeRepo extends ForgeRef {
  /** The path at the forge, such as "owner/name". */
  repoFullName: string
}

/** A repository to which an account has access. */
export interface ForgeRepository extends ForgeRef {
  id: string
  fullName: string
  description: string | null
  cloneUrl: string
  private: boolean
  updatedAt: string | null
}
export interface ForgeRepositoryListing {
  repositories: ForgeRepository[]
  /** Forges that couldn't be searched. */
  warnings: (ForgeRef & { message: string })[]
}
