/*
 * Turns the records that Azure DevOps answers with into the shapes shared by all forges, and sends
 * no request itself. readSummary gives the short form of a pull request, and combineFacts builds
 * the full facts on top of it, adding policies, status checks and threads. Policies serve three
 * ends here: they tell which merge methods are allowed, which checks to show and whether a merge
 * is held up. A thread with a file path goes to readThreads, while one without goes to
 * readConversation, as comments or as an event. Missing fields are expected everywhere, so nearly
 * every read has a fallback.
 */
import { type CheckConclusion, type CheckRun, summarizeChecksStatus } from '@shared/pull-requests/checks.ts'
import type {
  MergeMethod,
  PullRequestSummary,
  PullRequestTimelineItem,
  ReviewDecision,
} from '@shared/pull-requests/records.ts'
import type { ReviewComment } from '@shared/pull-requests/reviews.ts'
import { type PullRequestFacts, type ToldThread, toTime, toTimeOrNull } from '../forge.ts'
import { webAddress } from '../http.ts'
import type {
  CommentRecord,
  CommitRecord,
  IterationRecord,
  PersonRecord,
  PolicyRecord,
  PullRecord,
  RepositoryRecord,
  StatusRecord,
  ThreadRecord,
} from './records.ts'

/** User id that stands for "nobody". */
export const NOBODY = '00000000-0000-0000-0000-000000000000'
/**
 * Returns the name by which a person is recognised, usually an email address. Their pictures aren't shown, because these need a
 * login.
 */
export const nameOf = (person: PersonRecord | null | undefined): string | null =>
  (person?.isContainer ? person.displayName : person?.uniqueName) || person?.displayName || null
/**
 * Cuts the prefix only at the start, so "refs/heads/fix/login" becomes "fix/login". A ref of
 * another sort stays whole, and a missing one gives an empty string.
 */
export const branchOf = (ref = '') => ref.replace(/^refs\/heads\//, '')

/**
 * A single negative vote outweighs all approvals: votes of 10 and -5 give "changesRequested". A
 * missing vote counts as 0, so reviewers who haven't voted yet lead to "reviewRequired", and a
 * pull request without reviewers has no decision at all.
 */
function readDecision({ reviewers = [] }: PullRecord): ReviewDecision | null {
  const votes = reviewers.map(({ vote = 0 }) => vote)
  if (votes.some(vote => vote < 0)) return 'changesRequested'
  if (votes.some(vote => vote > 0)) return 'approved'
  return reviewers.length ? 'reviewRequired' : null
}
export const readSummary = (
  record: PullRecord,
  repoFullName: string,
  htmlUrl: string,
): PullRequestSummary => ({
  number: record.pullRequestId,
  title: record.title ?? '',
  state: record.status === 'active' ? 'open' : 'closed',
  draft: record.isDraft ?? false,
  merged: record.status === 'completed',
  authorLogin: nameOf(record.createdBy),
  authorAvatarUrl: null,
  labels: (record.labels ?? []).flatMap(({ name }) => (name ? { name, color: '' } : [])),
  // The record doesn't say when the pull request was last changed. Only its threads do, and they aren't read here.
  updatedAt: toTime(record.closedDate ?? record.creationDate ?? 0),
  htmlUrl,
  repoFullName,
  headRef: branchOf(record.sourceRefName),
  isCrossRepository: !!record.forkSource?.repository,
  baseRef: branchOf(record.targetRefName),
  reviewDecision: readDecision(record),
  mergeable: record.mergeStatus === 'succeeded' ? true : record.mergeStatus === 'conflicts' ? false : null,
})

/** Ids of kinds of policies (rules of a branch). They are the same in all organizations. */
const MERGE_STRATEGY = 'fa4e907d-c16b-4a4c-9dfa-4916e5d171ab'
/**
 * Only policies of this kind and the next one become checks in readPolicyChecks.
 */
const BUILD = '0609b952-1397-4640-95ec-e00a01b2c241'
const STATUS = 'cbdc66da-9728-4af8-aada-9a5a32e4a226'
const isOfKind = ({ configuration }: PolicyRecord, kind: string) => configuration?.type?.id === kind

/**
 * Maps each merge method that the branch allows to the name of the strategy that carries it out. A
 * disallowed method has no key, so callers can take the keys as the list of methods on offer.
 */
export function readStrategies(policies: readonly PolicyRecord[]): Partial<Record<MergeMethod, string>> {
  const rules = policies.filter(policy => isOfKind(policy, MERGE_STRATEGY))
  // All rules must agree before a method is allowed. Without a rule the test holds for every
  // setting, so a branch with no such policy offers merge, squash and rebase.
  const allows = (setting: string) =>
    rules.every(({ configuration }) => {
      // Taken out of the settings so that the rest can be searched for names that start with
      // "allow". With only useSquashMerge set to true, squash passes and everything else fails. As
      // soon as one "allow" setting exists, useSquashMerge has no say.
      const { useSquashMerge, ...settings } = configuration?.settings ?? {}
      // Older policies have only this setting, in place of one for each merge method.
      if (
        typeof useSquashMerge === 'boolean' &&
        !Object.keys(settings).some(name => name.startsWith('allow'))
      )
        return setting === (useSquashMerge ? 'allowSquash' : 'allowNoFastForward')
      // A setting that is absent counts as forbidden, because only a real true passes.
      return settings[setting] === true
    })
  // Two strategies can serve the shared method "merge", and the one without fast-forward is
  // preferred. The empty string stands for neither and makes the spread below add nothing.
  const merge = allows('allowNoFastForward')
    ? 'noFastForward'
    : allows('allowRebaseMerge')
      ? 'rebaseMerge'
      : ''
  // The order of these keys is also the order of mergeMethods in combineFacts, which lists them
  // with Object.keys.
  return {
    ...(merge && { merge }),
    ...(allows('allowSquash') && { squash: 'squash' }),
    ...(allows('allowRebase') && { rebase: 'rebase' }),
  }
}
/**
 * Tells whether a blocking policy is still unmet, be it queued, running, rejected or broken. A
 * policy without a status counts as not applicable and holds nothing up.
 */
const isHeldUp = (policies: readonly PolicyRecord[]): boolean =>
  policies.some(
    ({ configuration, status = 'notApplicable' }) =>
      configuration?.isBlocking && !['approved', 'notApplicable'].includes(status),
  )

/**
 * Statuses without an entry, such as "queued" and "running", give no conclusion, which marks the
 * check as unfinished.
 */
const POLICIES: Partial<Record<string, CheckConclusion>> = {
  approved: 'success',
  rejected: 'failure',
  broken: 'error',
}
/** Reads checks from the policies about builds and statuses. Policies about people, such as required reviewers, aren't checks. */
export function readPolicyChecks(policies: readonly PolicyRecord[], project: string): CheckRun[] {
  return policies.flatMap(policy => {
    const { status = '', configuration, context, evaluationId } = policy
    const isBuild = isOfKind(policy, BUILD)
    if ((!isBuild && !isOfKind(policy, STATUS)) || status === 'notApplicable') return []
    const { settings, type } = configuration ?? {}
    // The conclusion decides the other fields too: without one the check is running or queued, and
    // its completion time is left out even if the record has one.
    const conclusion = POLICIES[status] ?? null
    // combineFacts passes an empty project, because it uses these checks only for the summarized
    // status.
    const url = context?.buildId ? `${project}/_build/results?buildId=${context.buildId}` : null
    return {
      ...(isBuild && evaluationId && { id: evaluationId }),
      name: settings?.displayName || settings?.statusName || type?.displayName || 'Build',
      status: conclusion ? 'completed' : status === 'running' ? 'in_progress' : 'queued',
      conclusion,
      htmlUrl: url,
      detailsUrl: url,
      appSlug: null,
      appName: null,
      required: configuration?.isBlocking ?? false,
      startedAt: toTimeOrNull(policy.startedDate),
      completedAt: conclusion ? toTimeOrNull(policy.completedDate) : null,
    }
  })
}

const STATES: Partial<Record<string, CheckConclusion>> = {
  succeeded: 'success',
  partiallySucceeded: 'neutral',
  notApplicable: 'skipped',
  failed: 'failure',
  error: 'error',
}
/**
 * Keeps one check for each name, the one from the record with the highest id. If id 3 says
 * "failed" and id 7 says "succeeded" for the same name, only the success remains.
 */
export function readStatusChecks(records: readonly StatusRecord[]): CheckRun[] {
  const last = new Map<string, StatusRecord>()
  // Sorting by id comes first, because a later set in the map replaces an earlier one. toSorted
  // makes a copy, so the caller's list keeps its order.
  for (const record of records.toSorted((a, b) => (a.id ?? 0) - (b.id ?? 0))) {
    const { genre, name = '' } = record.context ?? {}
    // The genre is part of the key, so that two services which both report a "build" don't replace
    // each other.
    last.set(genre ? `${genre}/${name}` : name, record)
  }
  return [...last].map(([name, record]) => {
    // A state such as "pending", or none at all, has no conclusion and is shown as in progress.
    const conclusion = STATES[record.state ?? ''] ?? null
    return {
      name,
      status: conclusion ? 'completed' : 'in_progress',
      conclusion,
      htmlUrl: webAddress(record.targetUrl),
      detailsUrl: webAddress(record.targetUrl),
      appSlug: null,
      appName: null,
      required: false,
      startedAt: toTimeOrNull(record.creationDate),
      completedAt: conclusion ? toTimeOrNull(record.updatedDate ?? record.creationDate) : null,
    }
  })
}

/** Joins the ids of a thread and a comment, because a comment's own id is unique only within its thread. */
const toCommentId = (thread: number, comment: number) => `${thread}-${comment}`
/**
 * Undoes toCommentId: "12-3" gives thread "12" and comment "3". An id without a dash is taken as a
 * thread, and its comment becomes "1".
 */
export function readCommentId(id: string | number): { thread: string; comment: string } {
  const [thread = '', comment = '1'] = String(id).split('-')
  return { thread, comment }
}

/**
 * Tells whether a person's words remain to be shown. A comment without a type counts as text. Both
 * readThreads and readConversation depend on this.
 */
const isSaid = ({ isDeleted, commentType = 'text' }: CommentRecord) => !isDeleted && commentType !== 'system'
const readComment = (thread: ThreadRecord, comment: CommentRecord, pullUrl: string): ReviewComment => ({
  id: toCommentId(thread.id, comment.id),
  body: comment.content ?? '',
  authorLogin: nameOf(comment.author),
  authorAvatarUrl: null,
  createdAt: toTime(comment.publishedDate ?? thread.publishedDate ?? 0),
  htmlUrl: `${pullUrl}?discussionId=${thread.id}`,
})

/**
 * Any other status, and a missing one, leaves the thread unresolved.
 */
const RESOLVED: readonly ThreadRecord['status'][] = ['fixed', 'wontFix', 'closed', 'byDesign']
/**
 * Takes only threads that lie on a file and still have a comment to show. readConversation skips
 * every thread with a file path, so none is shown twice.
 */
export function readThreads(
  records: readonly ThreadRecord[],
  iterations: readonly IterationRecord[],
  pullUrl: string,
): ToldThread[] {
  return records.flatMap(record => {
    const { id, status, threadContext: place, isDeleted } = record
    const comments = (record.comments ?? []).filter(isSaid)
    if (!place?.filePath || isDeleted || !comments.length) return []
    // The left side counts only if there is no end on the right, so a place with both ends belongs
    // to the new file.
    const isOld = !place.rightFileEnd && !!place.leftFileEnd
    const line = (isOld ? place.leftFileEnd : place.rightFileEnd)?.line ?? null
    const startLine = (isOld ? place.leftFileStart : place.rightFileStart)?.line ?? null
    // The thread names an iteration by number, which is looked up to find the commit the comment
    // was written at. If there is no match, writtenAt is left out.
    const written = record.pullRequestThreadContext?.iterationContext?.secondComparingIteration
    const writtenAt = iterations.find(iteration => iteration.id === written)?.sourceRefCommit?.commitId
    // The id comes from the first comment that is still shown, so it changes when the comment
    // before it is deleted. nodeId holds the bare thread id and stays the same.
    return {
      id: toCommentId(id, comments[0]!.id),
      nodeId: String(id),
      path: place.filePath.replace(/^\//, ''),
      line,
      startLine: startLine !== null && line !== null && startLine < line ? startLine : null,
      originalLine: line,
      side: isOld ? 'LEFT' : 'RIGHT',
      outdated: false,
      isResolved: RESOLVED.includes(status),
      viewerCanResolve: true,
      comments: comments.map(comment => readComment(record, comment, pullUrl)),
      ...(writtenAt && { writtenAt }),
    }
  })
}

type Event = Partial<PullRequestTimelineItem>
/**
 * Reads an event from a thread that Azure DevOps has written itself. Uses the names of its properties, because its text may
 * change.
 */
function readEvent({ properties = {}, identities = {} }: ThreadRecord): Event | null {
  // Values may be numbers or text, so all become text here. A missing property gives an empty
  // string, which matches no case below.
  const valueOf = (name: string) => String(properties[name]?.$value ?? '')
  // The property holds a key into the thread's identities, not the name itself.
  const personOf = (name: string) => nameOf(identities[valueOf(name)]) ?? undefined
  switch (valueOf('CodeReviewThreadType')) {
    case 'VoteUpdate': {
      // A vote of 0, or a missing one, makes no event. As in readDecision, -5 and -10 both count
      // as requested changes.
      const vote = Number(valueOf('CodeReviewVoteResult'))
      return vote ? { kind: 'review', state: vote > 0 ? 'approved' : 'changesRequested' } : null
    }
    case 'StatusUpdate': {
      const kinds: Record<string, Event> = {
        Completed: { kind: 'merged' },
        Abandoned: { kind: 'closed' },
        Active: { kind: 'reopened' },
      }
      return kinds[valueOf('CodeReviewStatus')] ?? null
    }
    case 'ReviewersUpdate': {
      const [added, removed] = [
        personOf('CodeReviewReviewersUpdatedAddedIdentity'),
        personOf('CodeReviewReviewersUpdatedRemovedIdentity'),
      ]
      // If one thread names both an added and a removed person, only the added one is told.
      if (added) return { kind: 'reviewRequested', requestedReviewer: added }
      return removed ? { kind: 'reviewRequestRemoved', requestedReviewer: removed } : null
    }
    default:
      return null
  }
}
/**
 * Comments by people win over events: a thread is read as an event only if it has nothing else to
 * show.
 */
export function readConversation(record: ThreadRecord, pullUrl: string): PullRequestTimelineItem[] {
  const { comments = [], isDeleted, threadContext: place } = record
  if (isDeleted || place?.filePath) return []
  const said = comments.filter(isSaid)
  if (said.length)
    return said.map(comment => ({ ...readComment(record, comment, pullUrl), kind: 'comment' as const }))
  const event = readEvent(record)
  if (!event) return []
  // Looks at the unfiltered comments, because the system comment of an event still tells who
  // caused it and when.
  const { author, publishedDate } = comments[0] ?? {}
  // The event is spread last, so that its kind replaces "other".
  return [
    {
      kind: 'other',
      id: `event-${record.id}`,
      authorLogin: nameOf(author),
      authorAvatarUrl: null,
      createdAt: toTimeOrNull(publishedDate ?? record.publishedDate),
      body: '',
      htmlUrl: null,
      ...event,
    },
  ]
}
/**
 * The subject is the first line of the commit message. A commit carries only its author's name,
 * which isn't a login, so authorLogin stays null.
 */
export const readCommit = (
  { commitId, comment, author }: CommitRecord,
  repoUrl: string,
): PullRequestTimelineItem => ({
  kind: 'committed',
  id: commitId,
  authorLogin: null,
  authorAvatarUrl: null,
  createdAt: toTimeOrNull(author?.date),
  body: '',
  htmlUrl: `${repoUrl}/commit/${commitId}`,
  commitSubject: comment?.split('\n')[0] ?? '',
  commitSha: commitId,
  commitAuthorName: author?.name ?? null,
})

/** Combines what was read about a pull request into the form that all forges share. */
export function combineFacts(source: {
  record: PullRecord
  summary: PullRequestSummary
  repo: RepositoryRecord
  policies: readonly PolicyRecord[]
  threads: readonly ThreadRecord[]
  statuses: readonly CheckRun[]
}): PullRequestFacts {
  const { record, summary, repo, policies, threads, statuses } = source
  const fork = record.forkSource?.repository
  const isOpen = summary.state === 'open'
  // Policies matter only while the pull request is open. The result also decides whether
  // auto-merge is offered, since that makes sense only when there is something to wait for.
  const isWaiting = isOpen && isHeldUp(policies)
  const states = { succeeded: 'clean', conflicts: 'dirty', rejectedByPolicy: 'blocked', failure: 'blocked' }
  // Statuses outside this table, such as "queued" or a missing one, become "unknown". A "clean"
  // state turns into "blocked" below if a policy is unmet, and a draft is always told as "draft".
  const state = states[record.mergeStatus as keyof typeof states] ?? 'unknown'
  // Threads know of later changes than the record does. The newest time wins, and because the
  // summary's own time is in the list too, it is never empty.
  const updates = threads.flatMap(({ lastUpdatedDate: time }) => (time ? toTime(time) : []))
  const methods = Object.keys(readStrategies(policies)) as MergeMethod[]
  const { autoCompleteSetBy: waiting, completionOptions: options } = record
  // An auto-complete set by NOBODY means that it is off.
  const hasAutoMerge = !!waiting?.id && waiting.id !== NOBODY
  return {
    detail: {
      summary: {
        ...summary,
        updatedAt: [summary.updatedAt, ...updates].toSorted().at(-1)!,
        checks: summarizeChecksStatus([...readPolicyChecks(policies, ''), ...statuses]),
        commentsCount: threads.flatMap(thread => readConversation(thread, '')).filter(({ body }) => body)
          .length,
      },
      headSha: record.lastMergeSourceCommit?.commitId ?? '',
      headRef: summary.headRef ?? '',
      baseRef: summary.baseRef ?? '',
      isCrossRepository: !!fork,
      headRepoFullName: fork
        ? [summary.repoFullName.split('/')[0], fork.project?.name ?? repo.project?.name, fork.name].join('/')
        : summary.repoFullName,
      body: record.description ?? '',
      commits: 0,
      additions: 0,
      deletions: 0,
      changedFiles: 0,
      mergeable: isOpen ? (summary.mergeable ?? null) : null,
      mergeableState: summary.draft ? 'draft' : state === 'clean' && isWaiting ? 'blocked' : state,
      requestedReviewers: (record.reviewers ?? [])
        .filter(({ vote, hasDeclined }) => !vote && !hasDeclined)
        .flatMap(reviewer => nameOf(reviewer) ?? []),
      assignees: [],
      milestone: null,
      linkedIssues: [],
      autoMerge: hasAutoMerge
        ? {
            mergeMethod:
              methods.find(method => readStrategies(policies)[method] === options?.mergeStrategy) ?? null,
            enabledBy: nameOf(waiting),
          }
        : null,
      createdAt: toTime(record.creationDate ?? 0),
      closedAt: toTimeOrNull(record.closedDate),
      mergedAt: summary.merged ? toTimeOrNull(record.closedDate) : null,
      mergedBy: summary.merged ? nameOf(record.closedBy) : null,
    },
    rights: {
      // The API doesn't say what the person may do, so everything is offered. Azure DevOps refuses what isn't allowed.
      merge: true,
      pushHead: !fork,
      update: true,
      label: false,
      mergeMethods: methods,
      deleteBranchOnMerge: options?.deleteSourceBranch ?? false,
      deleteHeadBranch: !fork && record.sourceRefName !== repo.defaultBranch,
      enableAutoMerge: isWaiting,
      disableAutoMerge: hasAutoMerge,
      mergeQueue: false,
      queued: false,
      draft: true,
    },
    baseSha: record.lastMergeTargetCommit?.commitId ?? null,
    headCloneUrl: null,
  }
}
