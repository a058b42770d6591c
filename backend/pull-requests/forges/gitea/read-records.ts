import type { CheckConclusion, CheckRun } from '@shared/pull-requests/checks.ts'
import type {
  PullRequestSummary,
  PullRequestTimelineItem,
  ReviewDecision,
  ReviewState,
} from '@shared/pull-requests/records.ts'
import type { ReviewComment } from '@shared/pull-requests/reviews.ts'
import { type ToldThread, toTime, toTimeOrNull } from '../forge.ts'
import { webAddress } from '../http.ts'
import type {
  CommitRecord,
  PullRecord,
  ReviewCommentRecord,
  ReviewRecord,
  StatusRecord,
  TimelineRecord,
} from './records.ts'

const DRAFT = /^\s*(\[wip\]|wip:|draft:|\[draft\])\s*/i
export const withoutDraft = (title: string) => title.replace(DRAFT, '')

export function readSummary(record: PullRecord, repoFullName: string): PullRequestSummary {
  const { head, base } = record
  return {
    number: record.number,
    title: record.title,
    state: record.state === 'open' ? 'open' : 'closed',
    draft: record.draft ?? record.pull_request?.draft ?? DRAFT.test(record.title),
    merged: record.merged ?? record.pull_request?.merged ?? false,
    authorLogin: record.user?.login ?? null,
    authorAvatarUrl: webAddress(record.user?.avatar_url),
    labels: (record.labels ?? []).map(({ name, color = '' }) => ({ name, color: color.replace('#', '') })),
    updatedAt: toTime(record.updated_at ?? 0),
    htmlUrl: webAddress(record.html_url) ?? '',
    repoFullName: base?.repo?.full_name ?? record.repository?.full_name ?? repoFullName,
    headRef: head?.ref,
    isCrossRepository: !!head && head.repo?.full_name !== base?.repo?.full_name,
    baseRef: base?.ref,
    additions: record.additions,
    deletions: record.deletions,
    changedFiles: record.changed_files,
    commentsCount: (record.comments ?? 0) + (record.review_comments ?? 0),
    mergeable: record.mergeable,
  }
}

const STATES: Record<string, ReviewState> = {
  APPROVED: 'approved',
  REQUEST_CHANGES: 'changesRequested',
  COMMENT: 'commented',
}
/** Returns the decision about a pull request. Only the latest review of each person counts. */
export function readDecision(reviews: readonly ReviewRecord[], isAsked: boolean): ReviewDecision | null {
  const last = new Map<string, ReviewState>()
  for (const { state = '', user, dismissed } of reviews)
    if (user && !dismissed && (state === 'APPROVED' || state === 'REQUEST_CHANGES'))
      last.set(user.login, STATES[state]!)
  const states = [...last.values()]
  if (states.includes('changesRequested')) return 'changesRequested'
  if (states.includes('approved')) return 'approved'
  return isAsked ? 'reviewRequired' : null
}

/** Returns the people who were asked for a review and haven't answered since. */
export function readAwaited({ requested_reviewers: asked }: PullRecord, reviews: readonly ReviewRecord[]) {
  const isAnswer = ({ state, dismissed }: ReviewRecord) =>
    !dismissed && (state === 'APPROVED' || state === 'REQUEST_CHANGES')
  return (asked ?? []).flatMap(({ login }) => {
    const last = reviews.findLast(
      review => review.user?.login === login && (isAnswer(review) || review.state === 'REQUEST_REVIEW'),
    )
    return last && isAnswer(last) ? [] : login
  })
}

const readComment = (record: ReviewCommentRecord): ReviewComment => ({
  id: record.id,
  body: record.body ?? '',
  authorLogin: record.user?.login ?? null,
  authorAvatarUrl: webAddress(record.user?.avatar_url),
  createdAt: toTime(record.created_at),
  htmlUrl: webAddress(record.html_url) ?? '',
})
/** Groups comments at the same line into a thread, because Gitea has no ids for threads. */
export function readThreads(records: readonly ReviewCommentRecord[]): ToldThread[] {
  const threads = new Map<string, ToldThread>()
  for (const record of records.toSorted((a, b) => a.id - b.id)) {
    const side = record.position ? 'RIGHT' : 'LEFT'
    const line = record.position || record.original_position || null
    const key = `${record.path} ${side} ${line}`
    const thread = threads.get(key)
    if (thread) thread.comments.push(readComment(record))
    else
      threads.set(key, {
        id: record.id,
        path: record.path,
        line,
        originalLine: line,
        side,
        outdated: false,
        isResolved: !!record.resolver,
        viewerCanResolve: false,
        comments: [readComment(record)],
        ...(record.commit_id && { writtenAt: record.commit_id }),
      })
  }
  return [...threads.values()]
}

type Event = Partial<PullRequestTimelineItem>
function readEvent(record: TimelineRecord, reviews: readonly ReviewRecord[]): Event | null {
  const { body, label, assignee, assignee_team: team } = record
  switch (record.type) {
    case 'comment':
      return { kind: 'comment', body: body ?? '' }
    case 'review': {
      const review = reviews.find(({ id }) => id === record.review_id)
      return { kind: 'review', body: body ?? '', state: STATES[review?.state ?? ''] ?? 'commented' }
    }
    case 'label':
      // This event has a text if the label was added, and none if it was removed.
      return {
        kind: body ? 'labeled' : 'unlabeled',
        label: { name: label?.name ?? '', color: label?.color ?? '' },
      }
    case 'assignees':
      return { kind: record.removed_assignee ? 'unassigned' : 'assigned', assignee: assignee?.login }
    case 'review_request':
      return {
        kind: record.removed_assignee ? 'reviewRequestRemoved' : 'reviewRequested',
        ...(assignee && { requestedReviewer: assignee.login }),
        ...(team && { requestedTeam: team.name }),
      }
    case 'change_title':
      return { kind: 'renamed', fromTitle: record.old_title, toTitle: record.new_title }
    case 'milestone':
      return record.milestone
        ? { kind: 'milestoned', milestoneTitle: record.milestone.title }
        : { kind: 'demilestoned', milestoneTitle: record.old_milestone?.title }
    case 'merge_pull':
      return { kind: 'merged' }
    case 'close':
      return { kind: 'closed' }
    case 'reopen':
      return { kind: 'reopened' }
    default:
      return null
  }
}
export function readTimelineItem(
  record: TimelineRecord,
  reviews: readonly ReviewRecord[],
): PullRequestTimelineItem | null {
  const event = readEvent(record, reviews)
  if (!event) return null
  return {
    kind: 'other',
    id: record.id,
    authorLogin: record.user?.login ?? null,
    authorAvatarUrl: webAddress(record.user?.avatar_url),
    createdAt: toTimeOrNull(record.created_at),
    body: '',
    htmlUrl: webAddress(record.html_url),
    ...event,
  }
}
export const readCommit = ({ sha, html_url: url, commit }: CommitRecord): PullRequestTimelineItem => ({
  kind: 'committed',
  id: sha,
  authorLogin: null,
  authorAvatarUrl: null,
  createdAt: toTimeOrNull(commit?.author?.date),
  body: '',
  htmlUrl: webAddress(url),
  commitSubject: commit?.message?.split('\n')[0] ?? '',
  commitSha: sha,
  commitAuthorName: commit?.author?.name ?? null,
})

const CONCLUSIONS: Record<string, CheckConclusion> = {
  success: 'success',
  failure: 'failure',
  error: 'error',
  warning: 'neutral',
  skipped: 'skipped',
}
export function readChecks(records: readonly StatusRecord[]): CheckRun[] {
  const last = new Map<string, StatusRecord>()
  for (const record of records.toSorted((a, b) => b.id - a.id))
    if (!last.has(record.context ?? '')) last.set(record.context ?? '', record)
  return [...last.values()].map(record => {
    const conclusion = CONCLUSIONS[record.status ?? ''] ?? null
    return {
      name: record.context ?? '',
      status: conclusion ? 'completed' : 'in_progress',
      conclusion,
      htmlUrl: webAddress(record.target_url),
      detailsUrl: webAddress(record.target_url),
      appSlug: null,
      appName: null,
      required: false,
      startedAt: toTimeOrNull(record.created_at),
      completedAt: conclusion ? toTimeOrNull(record.updated_at) : null,
    }
  })
}
