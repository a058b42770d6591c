/*
 * Turns GitHub's GraphQL answers into the app's own pull request records, without sending requests
 * or keeping state. Many fields can be null or missing, so the readers fill gaps with null, false,
 * zero or an empty list. GitHub's upper-case words are translated through small tables, where an
 * unknown word falls back to a harmless value instead of failing. The facts build on the summary,
 * and they count threads by the same rule that the thread reader uses to drop pending comments.
 */
import { type CheckConclusion, type CheckRun, FAILING_CONCLUSIONS } from '@shared/pull-requests/checks.ts'
import { type ReactionSummary, summarizeReactions } from '@shared/pull-requests/reactions.ts'
import type {
  ChecksStatus,
  MergeMethod,
  PullRequestSummary,
  PullRequestTimelineItem,
  PullRequestTimelineItemKind,
  ReviewDecision,
  ReviewState,
} from '@shared/pull-requests/records.ts'
import type { ReviewComment, ReviewThread } from '@shared/pull-requests/reviews.ts'
import { type PullRequestFacts, toItemId, toTime, toTimeOrNull } from '../forge.ts'
import { webAddress } from '../http.ts'
import {
  type CheckNode,
  type CommentNode,
  type FactsAnswer,
  nodesOf,
  type ReactionGroup,
  type SummaryNode,
  type ThreadNode,
  type TimelineNode,
} from './records.ts'

const DECISIONS: Record<string, ReviewDecision> = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changesRequested',
  REVIEW_REQUIRED: 'reviewRequired',
}
/**
 * An expected status is one that hasn't reported yet, so it counts as pending. A missing rollup or
 * an unknown word becomes 'none' in readSummary.
 */
const ROLLUPS: Record<string, ChecksStatus> = {
  SUCCESS: 'passing',
  FAILURE: 'failing',
  ERROR: 'failing',
  PENDING: 'pending',
  EXPECTED: 'pending',
}
/**
 * GitHub answers UNKNOWN while it is still working this out. That word has no entry, so it becomes
 * null, which is different from false for a conflict.
 */
const MERGEABLE: Record<string, boolean> = { MERGEABLE: true, CONFLICTING: false }

/**
 * A state of MERGED becomes 'closed' with merged set to true, so state alone doesn't tell a merged
 * pull request from a rejected one. Branch names and line counts are passed on as they came, and
 * readFacts fills their gaps for the detail.
 */
export function readSummary(node: SummaryNode): PullRequestSummary {
  return {
    number: node.number,
    title: node.title,
    state: node.state === 'OPEN' ? 'open' : 'closed',
    draft: node.isDraft ?? false,
    merged: node.merged ?? node.state === 'MERGED',
    authorLogin: node.author?.login ?? null,
    authorAvatarUrl: webAddress(node.author?.avatarUrl),
    labels: nodesOf(node.labels).map(({ name, color = '' }) => ({ name, color })),
    updatedAt: toTime(node.updatedAt),
    htmlUrl: webAddress(node.url) ?? '',
    repoFullName: node.repository?.nameWithOwner ?? '',
    headRef: node.headRefName,
    isCrossRepository: node.isCrossRepository,
    baseRef: node.baseRefName,
    checks: node.statusCheckRollup ? (ROLLUPS[node.statusCheckRollup.state] ?? 'none') : 'none',
    reviewDecision: DECISIONS[node.reviewDecision ?? ''] ?? null,
    additions: node.additions,
    deletions: node.deletions,
    changedFiles: node.changedFiles,
    commentsCount: node.totalCommentsCount,
    mergeable: MERGEABLE[node.mergeable ?? ''] ?? null,
  }
}

/**
 * Only changes the case, as from SQUASH to 'squash'. The cast checks nothing, so an unknown word
 * would pass through.
 */
const toMethod = (word?: string) => word?.toLowerCase() as MergeMethod | undefined

/**
 * Needs both the repository and the pull request in the answer; it throws if either is null.
 */
export function readFacts({ repository }: FactsAnswer): PullRequestFacts {
  const node = repository.pullRequest
  // A method is dropped only if the repository clearly forbids it. A missing setting counts as
  // allowed.
  const allowed = (
    [
      ['merge', repository.mergeCommitAllowed],
      ['squash', repository.squashMergeAllowed],
      ['rebase', repository.rebaseMergeAllowed],
    ] as const
  ).flatMap(([method, isAllowed]) => (isAllowed === false ? [] : method))
  // Used only for sorting: the viewer's usual method moves to the front and the others keep their
  // order, because the sort is stable. With 'squash' as the usual one, merge, squash, rebase
  // becomes squash, merge, rebase. If the usual method isn't allowed, nothing moves.
  const usual = toMethod(repository.viewerDefaultMergeMethod)
  // Triage and read permission don't allow a push, and neither does a missing permission.
  const canPush = (permission?: string | null) => /^(ADMIN|MAINTAIN|WRITE)$/.test(permission ?? '')
  // Null if the fork was deleted. Then there is no clone address and no right to delete the
  // branch, and pushing depends on maintainerCanModify alone.
  const headRepo = node.headRepository
  // A linked issue can belong to another repository, so its repository's name is kept with the
  // number.
  const linked = nodesOf(node.closingIssuesReferences).map(issue => ({
    number: issue.number,
    repoFullName: issue.repository?.nameWithOwner ?? null,
    state: issue.state ?? null,
    title: issue.title ?? null,
    htmlUrl: webAddress(issue.url),
  }))
  // Of three threads, one resolved and one whose first comment is still pending, only the third
  // counts as unresolved. A draft always reports 'draft' as its mergeable state, whatever GitHub's
  // merge state says. Pushing to the head needs write access to its repository, or write access to
  // the base together with the author's permission for maintainers. The head repository's default
  // branch is never offered for deletion.
  return {
    detail: {
      summary: {
        ...readSummary(node),
        // If there is more than one page of threads, their number isn't known here.
        unresolvedThreads: node.reviewThreads?.pageInfo?.hasNextPage
          ? null
          : nodesOf(node.reviewThreads).filter(thread => !thread.isResolved && listPosted(thread).length)
              .length,
      },
      headSha: node.headRefOid,
      headRef: node.headRefName ?? '',
      baseRef: node.baseRefName ?? '',
      isCrossRepository: node.isCrossRepository ?? false,
      headRepoFullName: headRepo?.nameWithOwner ?? null,
      body: node.body ?? '',
      commits: node.commits?.totalCount ?? 0,
      additions: node.additions ?? 0,
      deletions: node.deletions ?? 0,
      changedFiles: node.changedFiles ?? 0,
      mergeable: MERGEABLE[node.mergeable ?? ''] ?? null,
      mergeableState: node.isDraft ? 'draft' : (node.mergeStateStatus ?? 'unknown').toLowerCase(),
      requestedReviewers: nodesOf(node.reviewRequests).flatMap(
        ({ requestedReviewer }) => requestedReviewer?.login ?? [],
      ),
      assignees: nodesOf(node.assignees).flatMap(({ login }) => login ?? []),
      milestone: node.milestone
        ? { title: node.milestone.title, htmlUrl: webAddress(node.milestone.url) }
        : null,
      linkedIssues: linked,
      autoMerge: node.autoMergeRequest
        ? {
            mergeMethod: toMethod(node.autoMergeRequest.mergeMethod) ?? null,
            enabledBy: node.autoMergeRequest.enabledBy?.login ?? null,
          }
        : null,
      createdAt: toTime(node.createdAt),
      closedAt: toTimeOrNull(node.closedAt),
      mergedAt: toTimeOrNull(node.mergedAt),
      mergedBy: node.mergedBy?.login ?? null,
    },
    rights: {
      merge: canPush(repository.viewerPermission),
      pushHead:
        canPush(headRepo?.viewerPermission) ||
        (!!node.maintainerCanModify && canPush(repository.viewerPermission)),
      update: node.viewerCanUpdate ?? true,
      label: node.viewerCanLabel ?? canPush(repository.viewerPermission),
      mergeMethods: allowed.toSorted((a, b) => Number(b === usual) - Number(a === usual)),
      deleteBranchOnMerge: repository.deleteBranchOnMerge ?? false,
      // GitHub has a field for the right to delete the branch. It is true only after the pull request was closed, so the right is
      // worked out here. GitHub takes no such wish along for a later merge.
      deleteHeadBranch:
        !node.viewerCanEnableAutoMerge &&
        canPush(headRepo?.viewerPermission) &&
        node.headRefName !== headRepo?.defaultBranchRef?.name,
      enableAutoMerge: node.viewerCanEnableAutoMerge ?? false,
      disableAutoMerge: node.viewerCanDisableAutoMerge ?? false,
      mergeQueue: node.isMergeQueueEnabled ?? false,
      queued: node.isInMergeQueue ?? false,
      draft: true,
    },
    baseSha: node.baseRefOid ?? null,
    headCloneUrl: headRepo ? `${headRepo.url}.git` : null,
  }
}

/**
 * Only the thumbs need a translation. Other names are just put in lower case, as from HEART to
 * 'heart'.
 */
const CONTENTS: Record<string, string> = { THUMBS_UP: '+1', THUMBS_DOWN: '-1' }
export const readReactions = (groups: readonly ReactionGroup[] | null | undefined): ReactionSummary =>
  summarizeReactions(
    (groups ?? []).map(({ content, reactors }) => [
      CONTENTS[content] ?? content.toLowerCase(),
      reactors?.totalCount ?? 0,
    ]),
  )

/**
 * The author is null if the account was deleted, so the login and the picture can be null as well.
 * The numeric id is preferred, and the node id stands in if there is none.
 */
export const readComment = (node: CommentNode): ReviewComment => ({
  id: toItemId(node.fullDatabaseId ?? node.id),
  body: node.body ?? '',
  authorLogin: node.author?.login ?? null,
  authorAvatarUrl: webAddress(node.author?.avatarUrl),
  createdAt: toTime(node.createdAt),
  htmlUrl: webAddress(node.url) ?? '',
  reactions: readReactions(node.reactionGroups),
})

/**
 * A pending comment belongs to a review that hasn't been submitted, and only its author gets to
 * see it. FACTS fetches one comment for each thread, so there the result has one entry or none;
 * readThread gets the longer list.
 */
const listPosted = ({ comments }: Pick<ThreadNode, 'comments'>): CommentNode[] =>
  nodesOf(comments).filter(({ state }) => state !== 'PENDING')
/**
 * The thread takes its id from its first posted comment, or from the thread itself if nothing is
 * posted yet. nodeId is always the thread's own, which is what the mutations to resolve and
 * unresolve need.
 */
export function readThread(node: ThreadNode): ReviewThread {
  const comments = listPosted(node).map(readComment)
  // viewerCanResolve means that the viewer may switch the state: for a resolved thread it holds
  // the right to unresolve it.
  return {
    id: comments[0]?.id ?? node.id,
    nodeId: node.id,
    path: node.path,
    line: node.line ?? null,
    startLine: node.startLine ?? null,
    originalLine: node.originalLine ?? null,
    side: node.diffSide ?? 'RIGHT',
    outdated: node.isOutdated ?? false,
    isResolved: node.isResolved ?? false,
    viewerCanResolve: (node.isResolved ? node.viewerCanUnresolve : node.viewerCanResolve) ?? false,
    comments,
  }
}

/**
 * The keys are GraphQL type names and must match the fragments in TIMELINE. A type without an
 * entry becomes 'other'.
 */
const KINDS: Record<string, PullRequestTimelineItemKind> = {
  IssueComment: 'comment',
  PullRequestReview: 'review',
  PullRequestCommit: 'committed',
  LabeledEvent: 'labeled',
  UnlabeledEvent: 'unlabeled',
  AssignedEvent: 'assigned',
  UnassignedEvent: 'unassigned',
  ReviewRequestedEvent: 'reviewRequested',
  ReviewRequestRemovedEvent: 'reviewRequestRemoved',
  MergedEvent: 'merged',
  ClosedEvent: 'closed',
  ReopenedEvent: 'reopened',
  HeadRefForcePushedEvent: 'headRefForcePushed',
  RenamedTitleEvent: 'renamed',
  MilestonedEvent: 'milestoned',
  DemilestonedEvent: 'demilestoned',
  CrossReferencedEvent: 'crossReferenced',
  ReadyForReviewEvent: 'readyForReview',
  ConvertToDraftEvent: 'convertToDraft',
}
const STATES: Record<string, ReviewState> = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changesRequested',
  COMMENTED: 'commented',
  DISMISSED: 'dismissed',
  PENDING: 'pending',
}

/** Removes fields that are undefined, because this kind of event doesn't have them. */
const present = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T

/**
 * All kinds of events share one flat record. Fields that don't fit the kind are set to undefined
 * and then removed, while null stays and means that the value is unknown. A label event thus has a
 * label but no state or reactions.
 */
export function readTimelineItem(node: TimelineNode): PullRequestTimelineItem {
  const kind = KINDS[node.__typename] ?? 'other'
  // A commit has neither of the two, so its login is null and the name comes from
  // commitAuthorName.
  const person = node.author ?? node.actor
  const source = node.source
  // A review can be started long before it is sent, so the time of submission comes first, then
  // the time of creation, and for commits the commit date. A source is kept only if its number,
  // repository and a usable address are all there.
  return present({
    kind,
    id: toItemId(node.fullDatabaseId ?? node.id ?? ''),
    authorLogin: person?.login ?? null,
    authorAvatarUrl: webAddress(person?.avatarUrl),
    createdAt: toTimeOrNull(node.submittedAt ?? node.createdAt ?? node.commit?.committedDate),
    body: node.body ?? '',
    htmlUrl: webAddress(node.url),
    state: kind === 'review' ? (STATES[node.reviewState ?? ''] ?? 'commented') : undefined,
    reactions: kind === 'comment' ? readReactions(node.reactionGroups) : undefined,
    commitSubject: node.commit?.messageHeadline,
    commitSha: node.commit?.oid,
    commitAuthorName: node.commit?.author?.name,
    label: node.label ? { name: node.label.name, color: node.label.color ?? '' } : undefined,
    assignee: node.assignee?.login,
    requestedReviewer: node.requestedReviewer?.login,
    requestedTeam: node.requestedReviewer?.teamName,
    fromTitle: node.previousTitle,
    toTitle: node.currentTitle,
    milestoneTitle: node.milestoneTitle,
    source:
      source?.number && source.repository && webAddress(source.url)
        ? { repoFullName: source.repository.nameWithOwner, number: source.number, htmlUrl: source.url! }
        : undefined,
  })
}

/**
 * Null means that there is no result yet. A word that is neither a known failure nor one of the
 * three harmless results becomes 'neutral', so that an unfamiliar result doesn't show up as a
 * failure.
 */
function readConclusion(word: string | null | undefined): CheckConclusion | null {
  const conclusion = word?.toLowerCase() as CheckConclusion | undefined
  if (!conclusion) return null
  const isKnown = FAILING_CONCLUSIONS.has(conclusion) || /^(success|skipped|neutral)$/.test(conclusion)
  return isKnown ? conclusion : 'neutral'
}
/** Returns the check's id, which is read from its address. GitHub's own field can't hold such large numbers. */
const checkId = (node: CheckNode) =>
  /\/(?:runs|job)\/(\d+)(?:\?.*)?$/.exec(node.url ?? '')?.[1] ??
  /\/job\/(\d+)/.exec(node.detailsUrl ?? '')?.[1]

/**
 * Handles two kinds of nodes: commit statuses, which have a single state, and check runs, which
 * keep status and conclusion apart.
 */
export function readCheck(node: CheckNode): CheckRun {
  if (node.__typename === 'StatusContext') {
    // The state of a commit status says both whether it is over and how it ended. SUCCESS gives
    // 'completed' with 'success', while PENDING gives 'in_progress' without a conclusion.
    const isOver = !/^(PENDING|EXPECTED)$/.test(node.statusState ?? '')
    // A commit status has one time and one address, so each of them fills two fields. It gets no
    // id.
    return {
      name: node.context ?? '',
      status: isOver ? 'completed' : 'in_progress',
      conclusion: isOver ? readConclusion(node.statusState) : null,
      htmlUrl: webAddress(node.targetUrl),
      detailsUrl: webAddress(node.targetUrl),
      appSlug: null,
      appName: null,
      required: node.isRequired ?? false,
      startedAt: toTimeOrNull(node.createdAt),
      completedAt: isOver ? toTimeOrNull(node.createdAt) : null,
    }
  }
  // An address ending in /runs/5/job/9 gives 9: the number must stand at the end, so the run's 5
  // isn't mistaken for the check. If the check's own address doesn't fit, the job number in its
  // details address is used.
  const id = checkId(node)
  // Any other word, such as WAITING, counts as queued.
  const status =
    node.status === 'COMPLETED' ? 'completed' : node.status === 'IN_PROGRESS' ? 'in_progress' : 'queued'
  // Without an id the key is left out entirely, since spreading undefined adds nothing.
  return {
    ...(id && { id: toItemId(id) }),
    name: node.name ?? '',
    status,
    conclusion: readConclusion(node.conclusion),
    htmlUrl: webAddress(node.url),
    detailsUrl: webAddress(node.detailsUrl),
    appSlug: node.checkSuite?.app?.slug ?? null,
    appName: node.checkSuite?.app?.name ?? null,
    required: node.isRequired ?? false,
    startedAt: toTimeOrNull(node.startedAt),
    completedAt: toTimeOrNull(node.completedAt),
  }
}
