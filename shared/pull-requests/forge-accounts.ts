import type { ForgeRef } from '../forge-refs.ts'

/** A forge as the page names it; it also offers some that can't be connected yet. */
export interface ForgeOrigin {
  forge: string
  instance: string
}

/** A person's account on a forge. Its token never leaves the backend. */
export interface ForgeAccount extends ForgeRef {
  login: string
  /** Signed in here, a login of the forge's command-line client, or a token that was pasted. */
  source: 'oauth' | 'cli' | 'pat'
  avatarUrl?: string | null
  /** What is wrong with its token. */
  error?: string | null
}

/** How the token of a forge is made. */
export interface ForgeTokenHint {
  /** An app password needs a user name. */
  secretKind: 'token' | 'app_password'
  /** What it must allow. */
  scopes: string[]
  tokenPageUrl?: string | null
  /** Who shows that page. */
  tokenPageSite?: string | null
  /** The page opens with name and scopes filled in. */
  prefilled: boolean
  /** Said when there is no page to open. */
  manualLocation?: string | null
  usernameLabel?: string | null
  tokenLabel?: string | null
}

/** What answers at an address that a person typed. */
export interface ForgeInstanceProbe {
  status: 'found' | 'otherForge' | 'unrecognized' | 'unreachable' | 'invalid'
  /** What was found there, else what was asked for. */
  forge: string
  /** The host, with its port when that isn't the usual one. */
  instance: string
  /** Why an address is invalid. */
  inputError?: 'empty' | 'insecure' | 'credentials' | 'malformed' | null
}

/** A token on trial: it is kept under this id until it is added or discarded. */
export interface ForgeAccountCheck {
  checkId: string
  /** After "unreachable" and "failed" it can be checked again. */
  status: 'ok' | 'rejected' | 'unreachable' | 'failed' | 'missingScopes'
  missingScopes: string[]
  /** Null when the forge doesn't tell them. */
  grantedScopes: string[] | null
  login: string | null
  name: string | null
  avatarUrl: string | null
}

/** How things stand with GitHub's public host. */
export interface GitHubAuthStatus {
  authenticated: boolean
  login?: string | null
  avatarUrl?: string | null
  /** Whose token is used: this program's sign-in, or the command-line client's. */
  source?: 'oauth' | 'cli'
  error?: string | null
  scopes: string[]
  missingScopes: string[]
  clientId?: string | null
  /** Without a client id nobody can sign in here. */
  clientIdConfigured: boolean
  oauthConnected: boolean
  cliLogin?: string | null
  cliOrgs: string[]
}

/** A sign-in that waits for the person to type its code at GitHub. */
export interface GitHubDeviceFlow {
  deviceCode: string
  userCode: string
  verificationUri: string
  verificationUriComplete?: string | null
  intervalSeconds: number
  expiresAt: string | null
}

/** What a forge can do, as the page asks about it. */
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

/** The words of a forge where they aren't "pull request" and "#". */
export interface ForgeTerminology {
  pullRequestNoun?: string
  pullRequestPrefix?: string
  issuePrefix?: string
}
export type ForgeLinkKind = 'repo' | 'issue' | 'pullRequest' | 'commit'
/** Web addresses with the places {owner}, {name}, {number} and {sha}. */
export type ForgeLinks = Partial<Record<ForgeLinkKind, string>>

export interface ForgeCapabilities {
  /** "emulated": done here on the forge's behalf. What is absent isn't supported. */
  support: Partial<Record<ForgeCapabilityKey, boolean | 'emulated'>>
  terminology?: ForgeTerminology
  links: ForgeLinks
}

/** A repository on its forge. */
export interface ForgeRepo extends ForgeRef {
  /** Its path there, such as "owner/name" or deeper. */
  repoFullName: string
}

/** A repository that an account can reach. */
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
  /** The forges that could not be searched. */
  warnings: (ForgeRef & { message: string })[]
}
