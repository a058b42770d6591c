import type { CheckConclusion, CheckRun } from '@shared/pull-requests/checks.ts'
import type {
  MergeMethod,
  PullRequestSummary,
  PullRequestTimelineItem,
  ReviewDecision,
} from '@shared/pull-requests/records.ts'
import type { ReviewComment, ReviewThread } from '@shared/pull-requests/reviews.ts'
import { toTime, toTimeOrNull } from '../forge.ts'
import { webAddress } from '../http.ts'
import type {
  AccountRecord,
  ActivityRecord,
  CommentRecord,
  CommitRecord,
  PullRecord,
  StatusRecord,
} from './records.ts'

export const nameOf = (account: AccountRecord | null | undefined): string | null =>
  account?.nickname ?? account?.display_name ?? null
export const pictureOf = (account: AccountRecord | null | undefined) =>
  webAddress(account?.links?.avatar?.href)

function readDecision({ participants = [], reviewers = [] }: PullRecord): ReviewDecision | null {
  const states = participants.map(({ state }) => state)
  if (states.includes('changes_requested')) return 'changesRequested'
  if (states.includes('approved')) return 'approved'
  return reviewers.length ? 'reviewRequired' : null
}
export const readSummary = (record: PullRecord, repoFullName: string): PullRequestSummary => ({
  number: record.id,
  title: record.title,
  state: record.state === 'OPEN' ? 'open' : 'closed',
  draft: record.draft ?? false,
  merged: record.state === 'MERGED',
  authorLogin: nameOf(record.author),
  authorAvatarUrl: pictureOf(record.author),
  labels: [],
  updatedAt: toTime(record.updated_on),
  htmlUrl: webAddress(record.links?.html?.href) ?? '',
  repoFullName,
  headRef: record.source?.branch?.name,
  isCrossRepository:
    (record.source?.repository?.full_name ?? repoFullName).toLowerCase() !== repoFullName.toLowerCase(),
  baseRef: record.destination?.branch?.name,
  reviewDecision: readDecision(record),
  commentsCount: record.comment_count,
})

/** Bitbucket's names for the merge methods. It has others that Orvo doesn't know, which can only be chosen on its website. */
export const STRATEGIES: Record<MergeMethod, string> = {
  merge: 'merge_commit',
  squash: 'squash',
  rebase: 'rebase_fast_forward',
}
export function readMergeMethods({ destination }: PullRecord): MergeMethod[] {
  const { merge_strategies: allowed, default_merge_strategy: usual } = destination?.branch ?? {}
  const methods = (Object.keys(STRATEGIES) as MergeMethod[]).filter(
    method => !allowed || allowed.includes(STRATEGIES[method]),
  )
  return methods.toSorted((a, b) => Number(STRATEGIES[b] === usual) - Number(STRATEGIES[a] === usual))
}

const readComment = (record: CommentRecord): ReviewComment => ({
  id: record.id,
  body: record.content?.raw ?? '',
  authorLogin: nameOf(record.user),
  authorAvatarUrl: pictureOf(record.user),
  createdAt: toTime(record.created_on),
  htmlUrl: webAddress(record.links?.html?.href) ?? '',
})
const isPosted = ({ deleted, pending }: CommentRecord) => !deleted && !pending
/** Groups comments into threads. A reply names the comment that it answers, and that may be a reply itself. */
export function readThreads(records: readonly CommentRecord[]): ReviewThread[] {
  const threads = new Map<number, ReviewThread>()
  for (const record of records.toSorted((a, b) => a.id - b.id)) {
    const thread = record.parent && threads.get(record.parent.id)
    if (thread) {
      threads.set(record.id, thread)
      if (isPosted(record)) thread.comments.push(readComment(record))
      continue
    }
    const { inline } = record
    if (!inline) continue
    const side = inline.to ? 'RIGHT' : 'LEFT'
    const line = inline.to ?? inline.from ?? null
    const startLine = side === 'RIGHT' ? inline.start_to : inline.start_from
    const outdated = inline.outdated ?? false
    threads.set(record.id, {
      id: record.id,
      nodeId: String(record.id),
      path: inline.path,
      line: outdated ? null : line,
      startLine: startLine && line && startLine < line ? startLine : null,
      originalLine: line,
      side,
      outdated,
      isResolved: !!record.resolution,
      viewerCanResolve: true,
      comments: isPosted(record) ? [readComment(record)] : [],
    })
  }
  return [...new Set(threads.values())].filter(({ comments }) => comments.length)
}

export function readActivity(record: ActivityRecord, index: number): PullRequestTimelineItem[] {
  const { comment, approval, changes_requested: refusal, update } = record
  if (comment) {
    if (comment.inline || !isPosted(comment)) return []
    return [{ ...readComment(comment), kind: 'comment' }]
  }
  const happened = approval ?? refusal ?? update
  if (!happened) return []
  const account = happened.user ?? happened.author
  const item = {
    id: `activity-${index}`,
    authorLogin: nameOf(account),
    authorAvatarUrl: pictureOf(account),
    createdAt: toTimeOrNull(happened.date),
    body: '',
    htmlUrl: null,
  }
  if (approval) return [{ ...item, kind: 'review', state: 'approved' }]
  if (refusal) return [{ ...item, kind: 'review', state: 'changesRequested' }]
  if (update?.state === 'MERGED') return [{ ...item, kind: 'merged' }]
  if (update?.state === 'DECLINED') return [{ ...item, kind: 'closed' }]
  const title = update?.changes?.title
  return title ? [{ ...item, kind: 'renamed', fromTitle: title.old, toTitle: title.new }] : []
}
export const readCommit = ({
  hash,
  message,
  date,
  author,
  links,
}: CommitRecord): PullRequestTimelineItem => ({
  kind: 'committed',
  id: hash,
  authorLogin: null,
  authorAvatarUrl: null,
  createdAt: toTimeOrNull(date),
  body: '',
  htmlUrl: webAddress(links?.html?.href),
  commitSubject: message?.split('\n')[0] ?? '',
  commitSha: hash,
  commitAuthorName: author?.raw?.replace(/\s*<.*>$/, '') ?? null,
})

const CONCLUSIONS: Record<string, CheckConclusion> = {
  SUCCESSFUL: 'success',
  FAILED: 'failure',
  STOPPED: 'cancelled',
}
export function readCheck(record: StatusRecord): CheckRun {
  const conclusion = CONCLUSIONS[record.state] ?? null
  return {
    name: record.name || record.key,
    status: conclusion ? 'completed' : 'in_progress',
    conclusion,
    htmlUrl: webAddress(record.url),
    detailsUrl: webAddress(record.url),
    appSlug: null,
    appName: null,
    required: false,
    startedAt: toTimeOrNull(record.created_on),
    completedAt: conclusion ? toTimeOrNull(record.updated_on) : null,
  }
}
