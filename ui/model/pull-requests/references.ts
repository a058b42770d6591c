import {
  DEFAULT_FORGE_REF,
  type ForgeFields,
  forgeTerminology,
  isKnownForgeKind,
  isSameForge,
  nonDefaultForgeFields,
  resolveForgeRef,
} from '@shared/forge-refs.ts'
import {
  type PullRequestId,
  pullRequestId,
  readPullRequestId,
} from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '../app/app-state.ts'
import { parsePullRequestUrl } from './pull-request-urls.ts'

/** Identifies a pull request on any forge. The fields of the default forge are omitted. */
export interface PullRequestReference extends ForgeFields {
  repoFullName: string
  number: number
}

/** Adds the project's forge if the pull request names none. */
export function withProjectForgeOrigin<
  Pull extends { projectId: string; forge?: string | null; instance?: string | null },
>({ pullRequests }: Pick<AppState, 'pullRequests'>, pull: Pull): Pull {
  if (pull.forge || pull.instance) return pull
  return { ...pull, ...nonDefaultForgeFields(pullRequests.forgeRepoByProjectId[pull.projectId]) }
}

/** Names the pull request of a pane. */
export const boundPullRequestId = (
  state: Pick<AppState, 'pullRequests'>,
  binding: PullRequestBinding | PullRequestDiffBinding,
): PullRequestId => pullRequestId(withProjectForgeOrigin(state, binding))

/**
 * Names a pull request of which only the number is known. It is in the repository whose pull requests the project lists, unless
 * another one is given.
 */
export function projectPullRequestId(
  { pullRequests }: Pick<AppState, 'pullRequests'>,
  projectId: string,
  number: number,
  repoFullName?: string | null,
): PullRequestId {
  const repo = pullRequests.forgeRepoByProjectId[projectId]
  return pullRequestId({ ...repo, repoFullName: repoFullName ?? repo?.repoFullName ?? '', number })
}

/** Whether the forge writes "acme/tools!12" instead of "acme/tools#12". */
const writesMark = (ref: ForgeFields) => forgeTerminology(ref).pullRequestPrefix === '!'

/** Parses a URL or a reference such as "acme/tools#12". */
export function parsePullRequestReference(
  text: string,
  {
    origins = [DEFAULT_FORGE_REF],
    preferred,
  }: { origins?: readonly ForgeFields[]; preferred?: ForgeFields | null } = {},
): PullRequestReference | null {
  const typed = text.trim()
  const page = parsePullRequestUrl(typed, origins)
  if (page) {
    const { number, origin, repoFullName } = page
    return { ...nonDefaultForgeFields(origin), repoFullName, number }
  }
  const [, repoFullName, separator, digits] = /^([\w.-]+(?:\/[\w.-]+)+)([#!])(\d+)$/.exec(typed) ?? []
  if (!repoFullName) return null
  const fits = (origin: ForgeFields) => writesMark(origin) === (separator === '!')
  const usual = separator === '#' ? DEFAULT_FORGE_REF : origins.find(fits)
  const origin = preferred && fits(preferred) ? preferred : usual
  const number = Number(digits)
  if (!origin || !Number.isSafeInteger(number) || number < 1) return null
  return { ...nonDefaultForgeFields(origin), repoFullName, number }
}
/** Formats a pull request's number as its forge does, such as "#12" or "!12". */
export const formatPullRequestNumber = (origin: ForgeFields | null | undefined, number: number): string =>
  `${writesMark(origin ?? {}) ? '!' : '#'}${number}`
/** The pull request's number as its forge writes it, for texts in which the repository is known. */
export function shortPullRequestReference(id: PullRequestId): string {
  const name = readPullRequestId(id)
  return formatPullRequestNumber(name, name.number)
}
export const formatPullRequestReference = (reference: PullRequestReference): string =>
  reference.repoFullName + formatPullRequestNumber(reference, reference.number)

/** Whether two names mean the same repository. Upper and lower case don't matter on any known kind of forge. */
export function isSameRepository(forge: ForgeFields, a: string, b: string): boolean {
  return isKnownForgeKind(resolveForgeRef(forge).forge) ? a.toLowerCase() === b.toLowerCase() : a === b
}
export function isSamePullRequest(
  reference: PullRequestReference,
  repoFullName: string,
  number: number,
  origin: ForgeFields = DEFAULT_FORGE_REF,
): boolean {
  return (
    reference.number === number &&
    isSameForge(reference, origin) &&
    isSameRepository(reference, reference.repoFullName, repoFullName.trim())
  )
}

export interface ClosingIssueReference {
  repoFullName: string
  number: number
}
const CLOSING = /(?:close[sd]?|fix(?:e[sd])?|resolve[sd]?)\s+([\w.-]+\/[\w.-]+)?#(\d+)/gi

export function parseClosingIssueReferences(body: string, repoFullName: string): ClosingIssueReference[] {
  const found = new Map<string, ClosingIssueReference>()
  for (const [, repo = repoFullName, digits] of body.matchAll(CLOSING)) {
    const reference = { repoFullName: repo, number: Number(digits) }
    const key = `${repo}#${reference.number}`
    if (!found.has(key)) found.set(key, reference)
  }
  return [...found.values()]
}
/** The reference to an issue. The repository is left out if it is the pull request's own. */
function closingIssueLabel(issue: ClosingIssueReference, repoFullName: string): string {
  return `${issue.repoFullName === repoFullName ? '' : issue.repoFullName}#${issue.number}`
}
export function closingIssueItem<Extra extends object>(
  issue: ClosingIssueReference,
  repoFullName: string,
  extra: Extra,
): Extra & { id: string; kind: 'closingIssue'; label: string } {
  return {
    ...extra,
    id: `closes:${issue.repoFullName}#${issue.number}`,
    kind: 'closingIssue',
    label: closingIssueLabel(issue, repoFullName),
  }
}
