/*
 * Turns the pull requests read for each project into explorer rows, and their access problems into
 * one notice above the tree. A project with a repository gets one group per filter; a group sorts
 * its list, lets `inPlace` hold rows, applies the query and then builds either rows or a single
 * placeholder. Nothing is fetched or stored here: the result follows from the entries and options,
 * and node ids are built from project id, filter and number, so they stay the same between builds.
 * The panel notice is computed separately from the same entries.
 */
import { type PullRequestId, pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { forgeDisplayName, type ForgeFields, isDefaultForgeRef, isSameForge } from '@shared/forge-refs.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import { PULL_REQUEST_FILTERS, type PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { ForgeRepo, GitHubAuthStatus } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestList, PullRequestSummary } from '@shared/pull-requests/records.ts'
import {
  buildForgeAccessNotice,
  FORGE_AVAILABILITY_PROBLEMS,
  type ForgeAccessNotice,
  forgeCliLoginState,
} from '../forges/access-notice.ts'
import { replaceEmojiShortcodes } from '../app/emoji/emoji-short-codes.ts'
import { formatPullRequestNumber } from '../pull-requests/references.ts'
import { pullRequestTreeNodeId } from './row-refs.ts'
import type { ExplorerState } from './state.ts'
import { type ExplorerTreeNode, INNER_CAPTION, PROJECT_CAPTION, unwrapSingleTreeRoot } from './tree-nodes.ts'

const PULL_REQUEST_FILTER_LABELS: Readonly<Record<PullRequestFilter, string>> = {
  reviewRequested: 'Review requested',
  assigned: 'Assigned to you',
  yours: 'Yours',
  allOpen: 'All open',
}
export type PullRequestSort = NonNullable<ExplorerState['pullRequestSort']>
/** Number of pull requests shown before "Show more". */
const SHOWN_AT_FIRST = 25

export interface PullRequestProjectEntry {
  project: Project
  /** Null without a repository on a forge, undefined until read. */
  repo: ForgeRepo | null | undefined
  /**
   * Shown in the tree while `repo` is undefined; once `repo` is set or null, it has no effect
   * there.
   */
  repoError: string | null
  availability: ForgeAvailability | null
  listAvailability: Readonly<Record<PullRequestFilter, ForgeAvailability | null>>
  /** Lists that weren't read yet are absent. */
  lists: Readonly<Partial<Record<PullRequestFilter, PullRequestList>>>
}

interface Base extends ExplorerTreeNode {
  projectId: string
  children?: readonly PullRequestTreeNode[]
}
export type PullRequestTreeNode = Base &
  (
    | { kind: 'project'; project: Project }
    | { kind: 'repoError' }
    | {
        kind: 'group'
        filter: PullRequestFilter
        /** Absent until the list is read. */
        count?: number
        /** Text about a rate limit, because of which the list is outdated. */
        limited: string | null
      }
    | {
        kind: 'pullRequest'
        /**
         * Has no filter in it, unlike `id`. A pull request in both "Yours" and "All open" is two
         * nodes with different ids but one `rowId`.
         */
        rowId: string
        pullId: PullRequestId
        reference: string
        pullRequest: PullRequestSummary
      }
    | { kind: 'showMore'; groupId: string; showingAll: boolean }
    | { kind: 'groupState'; filter: PullRequestFilter; notice: ForgeAccessNotice }
    | { kind: 'empty'; loading: boolean }
  )

/** Matches a number, or words in title, author, branch and labels. */
function pullRequestMatchesFilter(
  { authorLogin, headRef, labels, number, title }: PullRequestSummary,
  query: string,
): boolean {
  // Terms contain no whitespace, so the line breaks keep a term from matching across the end of
  // one field and the start of the next.
  const text = [title, authorLogin, headRef, ...labels.map(({ name }) => name)].join('\n').toLowerCase()
  const terms = query.trim().toLowerCase().split(/\s+/).filter(Boolean)
  // All terms must match, and an empty query has none, so it matches everything. A term such as
  // `12`, `#12` or `!12` is compared with the whole number, so it finds neither 112 nor a title
  // containing 12.
  return terms.every(term =>
    /^[#!]?\d+$/.test(term) ? String(number) === term.replace(/^\D/, '') : text.includes(term),
  )
}

function sortPullRequests(list: readonly PullRequestSummary[], sort: PullRequestSort): PullRequestSummary[] {
  // `toSorted` returns a copy, which leaves the list in the entry as it was.
  if (sort === 'number') return list.toSorted((a, b) => b.number - a.number)
  if (sort === 'title') return list.toSorted((a, b) => a.title.localeCompare(b.title))
  // Each date is parsed once instead of in every comparison. An unreadable date counts as 0, since
  // NaN would make the comparison meaningless, and so ends up after current dates.
  const times = new Map(list.map(one => [one, Date.parse(one.updatedAt) || 0]))
  return list.toSorted((a, b) => times.get(b)! - times.get(a)!)
}

export interface PullRequestTreeOptions {
  sort: PullRequestSort
  query: string
  showAllGroupIds: ReadonlySet<string>
  github: GitHubAuthStatus | null
  /** Only one project is shown, whose name is above the tree. */
  inSpace: boolean
  nowMs: number
  limitText: (origin: ForgeFields, retryAtMs: number | null | undefined) => string
  /** Keeps the rows of a group in place while somebody is about to press one. */
  inPlace: (groupId: string, sorted: readonly PullRequestSummary[]) => readonly PullRequestSummary[]
}

/**
 * `forgeCli` is derived from the GitHub status, so it is null for any other forge.
 */
const noticeInput = (github: GitHubAuthStatus | null, origin: ForgeFields, nowMs: number) => ({
  origin,
  nowMs,
  githubClientId: github?.clientId ?? null,
  forgeCli: isDefaultForgeRef(origin) ? forgeCliLoginState(github) : null,
})

function buildGroup(
  entry: PullRequestProjectEntry,
  filter: PullRequestFilter,
  options: PullRequestTreeOptions,
): PullRequestTreeNode {
  const { github, limitText, query, showAllGroupIds, sort } = options
  const { listAvailability, lists, project } = entry
  const projectId = project.id
  const id = `${projectId}:${filter}`
  const origin = entry.repo ?? {}
  const availability = listAvailability[filter]
  const list = lists[filter]
  const isFiltering = query.trim() !== ''
  // The whole list is sorted and held in place before the query is applied, so typing a query
  // doesn't change the order `inPlace` is given. Undefined means that the list wasn't read yet.
  const sorted = list && options.inPlace(id, sortPullRequests(list.pullRequests, sort))
  const found = sorted?.filter(one => !isFiltering || pullRequestMatchesFilter(one, query))

  function buildPlaceholder(): PullRequestTreeNode {
    // A rate limit gets no notice in the group. An unread list then says "Loading...", and one
    // that was read can carry a text in `limited`.
    const isProblem = availability && availability.kind !== 'ok' && availability.kind !== 'rateLimited'
    const notice =
      !list && isProblem
        ? buildForgeAccessNotice({
            // Only this call reads `nowMs`. Otherwise, the whole tree would be built again whenever the time changes.
            ...noticeInput(github, origin, options.nowMs),
            availability,
            signedOut: false,
            hasData: false,
            subject: PULL_REQUEST_FILTER_LABELS[filter],
          })
        : null
    if (notice)
      return { id: `${id}:state`, kind: 'groupState', label: notice.title, notice, projectId, filter }
    const label = !list ? 'Loading...' : isFiltering ? 'No matches' : 'None'
    return { id: `${id}:empty`, kind: 'empty', label, loading: !list, projectId }
  }
  function buildRows(all: readonly PullRequestSummary[]): PullRequestTreeNode[] {
    const showingAll = showAllGroupIds.has(id)
    // Counts the rows beyond the limit even when they are expanded, because "Show less" needs it
    // too: 40 rows give 15 in both states. A search shows all its matches, so nothing is hidden
    // then.
    const hidden = isFiltering ? 0 : Math.max(0, all.length - SHOWN_AT_FIRST)
    const shown = all.slice(0, hidden && !showingAll ? SHOWN_AT_FIRST : undefined)
    const rows = shown.map((pullRequest): PullRequestTreeNode => {
      // `list` is set whenever there are rows. Its fields, such as `repoFullName`, go into the id
      // together with the number.
      const pullId = pullRequestId({ ...list!, number: pullRequest.number })
      return {
        id: `${id}:pr:${pullRequest.number}`,
        kind: 'pullRequest',
        rowId: pullRequestTreeNodeId(projectId, pullId),
        pullId,
        reference: formatPullRequestNumber(origin, pullRequest.number),
        label: replaceEmojiShortcodes(pullRequest.title),
        projectId,
        pullRequest,
      }
    })
    if (!hidden) return rows
    const label = showingAll ? 'Show less' : `Show ${hidden} more`
    return [...rows, { id: `${id}:show-more`, kind: 'showMore', label, projectId, groupId: id, showingAll }]
  }

  return {
    id,
    kind: 'group',
    label: PULL_REQUEST_FILTER_LABELS[filter],
    projectId,
    filter,
    count: found?.length,
    limited: list?.rateLimited
      ? limitText(origin, availability?.kind === 'rateLimited' ? availability.retryAtMs : null)
      : null,
    defaultExpanded: true,
    ui: INNER_CAPTION,
    children: found?.length ? buildRows(found) : [buildPlaceholder()],
  }
}

export function buildPullRequestTree(
  entries: readonly PullRequestProjectEntry[],
  options: PullRequestTreeOptions,
): readonly PullRequestTreeNode[] {
  // Leaves out projects without a repository on a forge. An unread one is kept if it has an error
  // to show.
  const nodes = entries
    .filter(({ repo, repoError }) => repo || (repo === undefined && repoError !== null))
    .map((entry): PullRequestTreeNode => {
      const { project, repo, repoError } = entry
      const { id, name } = project
      const error: PullRequestTreeNode = {
        id: `${id}:repo-error`,
        kind: 'repoError',
        label: repoError ?? '',
        projectId: id,
      }
      const children = repo ? PULL_REQUEST_FILTERS.map(filter => buildGroup(entry, filter, options)) : [error]
      return { id, kind: 'project', label: name, projectId: id, project, ui: PROJECT_CAPTION, children }
    })
  // In a space, the name is already above the tree, so a lone project node gives way to its
  // groups.
  return options.inSpace ? unwrapSingleTreeRoot(nodes, ({ kind }) => kind === 'project') : nodes
}

/** The most urgent problem of all forges. */
function firstForgeProblem(entries: readonly PullRequestProjectEntry[]): ForgeAvailability | null {
  const known = entries.flatMap(({ availability, listAvailability }) =>
    [availability, ...PULL_REQUEST_FILTERS.map(filter => listAvailability[filter])].filter(
      one => one !== null,
    ),
  )
  // The order of `FORGE_AVAILABILITY_PROBLEMS` decides first, and the order of the entries only
  // among problems of the same kind. Kinds missing from that list give no notice.
  for (const kind of FORGE_AVAILABILITY_PROBLEMS) {
    const found = known.find(one => one.kind === kind)
    if (found) return found
  }
  return null
}

/** The notice above the tree when a forge is unavailable or the person isn't signed in. */
export function buildPullRequestPanelNotice(
  entries: readonly PullRequestProjectEntry[],
  github: GitHubAuthStatus | null,
  nowMs: number,
): ForgeAccessNotice | null {
  const problem = firstForgeProblem(entries)
  const isOnGitHub = entries.some(({ repo }) => repo && isDefaultForgeRef(repo))
  // While the status is still null, nobody is taken to be signed out, and without a GitHub project
  // there is no request to sign in.
  const signedOut = isOnGitHub && github !== null && !github.authenticated
  if (!problem && !signedOut) return null
  // The sign-in notice is always about GitHub, even if another forge has a problem.
  const repo = signedOut ? null : entries.find(({ project }) => project.id === problem?.projectId)?.repo
  const origin = repo ?? {}
  return buildForgeAccessNotice({
    ...noticeInput(github, origin, nowMs),
    availability: problem,
    signedOut,
    hasData: entries.some(({ lists }) => Object.keys(lists).length > 0),
    subject: repo?.repoFullName ?? forgeDisplayName(origin),
  })
}

/** The forge of all projects; null if they use several. */
export function soleForgeOrigin(entries: readonly PullRequestProjectEntry[]): ForgeRepo | null {
  const repos = entries.flatMap(({ repo }) => repo ?? [])
  // `every` is true for no repositories, hence the null at the end. Otherwise the first one stands
  // for all, though its `repoFullName` is that of one project.
  return repos.every(repo => isSameForge(repo, repos[0]!)) ? (repos[0] ?? null) : null
}
