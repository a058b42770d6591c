import type { CheckConclusion, CheckRun } from '@shared/pull-requests/checks.ts'
import type {
  ChecksStatus,
  MergeMethod,
  PullRequestLabel,
  PullRequestSummary,
  PullRequestTimelineItem,
  ReviewDecision,
} from '@shared/pull-requests/records.ts'
import type { ReviewComment, ReviewThread } from '@shared/pull-requests/reviews.ts'
import { toTime, toTimeOrNull } from '../forge.ts'
import { webAddress } from '../http.ts'
import type {
  CommitRecord,
  DiscussionRecord,
  LabelEventRecord,
  NoteRecord,
  ProjectRecord,
  RequestRecord,
  StatusRecord,
} from './records.ts'

const PIPELINES: Record<string, ChecksStatus> = {
  success: 'passing',
  failed: 'failing',
  canceled: 'failing',
  running: 'pending',
  pending: 'pending',
  created: 'pending',
  preparing: 'pending',
  waiting_for_resource: 'pending',
  scheduled: 'pending',
}
const CHECKS_BY_STATE: Record<string, ChecksStatus> = { ci_must_pass: 'failing', ci_still_running: 'pending' }
const DECISIONS: Record<string, ReviewDecision> = {
  not_approved: 'reviewRequired',
  requested_changes: 'changesRequested',
}
/** GitLab's names for the state of a merge, each with the name that Orvo's merge box knows. */
const MERGE_STATES: Record<string, string> = {
  mergeable: 'clean',
  conflict: 'dirty',
  broken_status: 'dirty',
  need_rebase: 'behind',
  draft_status: 'draft',
  unchecked: 'unknown',
  checking: 'unknown',
  preparing: 'unknown',
  approvals_syncing: 'unknown',
  not_open: 'unknown',
}
export const mergeState = ({ detailed_merge_status: status = 'unchecked' }: RequestRecord) =>
  MERGE_STATES[status] ?? 'blocked'

const repoOf = (record: RequestRecord) => record.references?.full?.replace(/!\d+$/, '') ?? ''
const readLabel = (label: string | { name: string; color?: string }): PullRequestLabel =>
  typeof label === 'string'
    ? { name: label, color: '' }
    : { name: label.name, color: label.color?.replace('#', '') ?? '' }

export function readSummary(record: RequestRecord): PullRequestSummary {
  const state = mergeState(record)
  const status = record.detailed_merge_status ?? ''
  return {
    number: record.iid,
    title: record.title,
    state: record.state === 'opened' || record.state === 'locked' ? 'open' : 'closed',
    draft: record.draft ?? record.work_in_progress ?? false,
    merged: record.state === 'merged',
    authorLogin: record.author?.username ?? null,
    authorAvatarUrl: webAddress(record.author?.avatar_url),
    labels: (record.labels ?? []).map(readLabel),
    updatedAt: toTime(record.updated_at),
    htmlUrl: webAddress(record.web_url) ?? '',
    repoFullName: repoOf(record),
    headRef: record.source_branch,
    isCrossRepository: !!record.source_project_id && record.source_project_id !== record.target_project_id,
    baseRef: record.target_branch,
    checks: PIPELINES[record.head_pipeline?.status ?? ''] ?? CHECKS_BY_STATE[status] ?? null,
    reviewDecision: DECISIONS[status] ?? null,
    commentsCount: record.user_notes_count,
    mergeable: record.has_conflicts || state === 'dirty' ? false : state === 'unknown' ? null : true,
  }
}

/**
 * Returns the merge methods that can be chosen, first the usual one. At GitLab the method is a setting of the project, and only
 * squashing can be chosen each time: by the merge request, or else as the project has it.
 */
export function readMergeMethods(
  { merge_method: usual, squash_option: squash }: ProjectRecord,
  { squash: isSquashed = squash === 'default_on' }: Pick<RequestRecord, 'squash'>,
): MergeMethod[] {
  const plain: MergeMethod = usual === 'ff' ? 'rebase' : 'merge'
  if (squash === 'always') return ['squash']
  if (squash === 'never') return [plain]
  return isSquashed ? ['squash', plain] : [plain, 'squash']
}
const readComment = (note: NoteRecord, url: string): ReviewComment => ({
  id: note.id,
  body: note.body,
  authorLogin: note.author?.username ?? null,
  authorAvatarUrl: webAddress(note.author?.avatar_url),
  createdAt: toTime(note.created_at),
  htmlUrl: `${url}#note_${note.id}`,
})

/** Reads a discussion. Null if it isn't about a position in the diff. */
export function readThread(
  { id, notes }: DiscussionRecord,
  request: RequestRecord,
  viewer: string,
): ReviewThread | null {
  const [first] = notes
  const position = first?.position
  if (!first || !position) return null
  const isOld = !position.new_line
  const line = position.new_line ?? position.old_line ?? null
  const start = position.line_range?.start
  const startLine = (isOld ? start?.old_line : start?.new_line) ?? null
  // GitLab adjusts a comment's position after a push, unless the line itself has changed. If the position is still that of an
  // older commit, the comment is outdated.
  const outdated = position.head_sha !== undefined && position.head_sha !== request.diff_refs?.head_sha
  const mayResolve = request.user?.can_merge || viewer === request.author?.username
  return {
    id: first.id,
    nodeId: id,
    path: (isOld ? position.old_path : position.new_path) ?? position.new_path ?? '',
    line: outdated ? null : line,
    startLine: startLine !== null && line !== null && startLine < line ? startLine : null,
    originalLine: line,
    side: isOld ? 'LEFT' : 'RIGHT',
    outdated,
    isResolved: first.resolved ?? false,
    viewerCanResolve: (first.resolvable ?? false) && (mayResolve || viewer === first.author?.username),
    comments: notes.filter(({ system }) => !system).map(note => readComment(note, request.web_url)),
  }
}

const firstName = (text: string) => /@([\w.-]+)/.exec(text)?.[1]
type Event = Partial<PullRequestTimelineItem>
/** GitLab records events only as text. These are the beginnings by which they are recognised. */
const EVENTS: [start: string, read: (body: string) => Event][] = [
  ['approved this merge request', () => ({ kind: 'review', state: 'approved' })],
  ['requested changes', () => ({ kind: 'review', state: 'changesRequested' })],
  ['marked this merge request as **draft', () => ({ kind: 'convertToDraft' })],
  ['marked this merge request as **ready', () => ({ kind: 'readyForReview' })],
  ['requested review from', body => ({ kind: 'reviewRequested', requestedReviewer: firstName(body) })],
  ['removed review request', body => ({ kind: 'reviewRequestRemoved', requestedReviewer: firstName(body) })],
  ['assigned to', body => ({ kind: 'assigned', assignee: firstName(body) })],
  ['unassigned', body => ({ kind: 'unassigned', assignee: firstName(body) })],
  ['merged', () => ({ kind: 'merged' })],
  ['closed', () => ({ kind: 'closed' })],
  ['reopened', () => ({ kind: 'reopened' })],
]
function readSystemNote({ body }: NoteRecord): Event | null {
  const [, fromTitle, toTitle] =
    /^changed title from \*\*(.*)\*\* to \*\*(.*)\*\*$/s.exec(body.replaceAll(/\{[-+]|[-+]\}/g, '')) ?? []
  if (toTitle !== undefined) return { kind: 'renamed', fromTitle, toTitle }
  // Notes about commits aren't shown, because commits are listed separately. Neither are other notes, which can be read on
  // GitLab's page.
  return EVENTS.find(([start]) => body.startsWith(start))?.[1](body) ?? null
}

export function readNote(note: NoteRecord, url: string): PullRequestTimelineItem | null {
  const event = note.system ? readSystemNote(note) : { kind: 'comment' as const }
  if (!event) return null
  const { htmlUrl, ...comment } = readComment(note, url)
  return {
    ...comment,
    body: note.system ? '' : note.body,
    htmlUrl,
    kind: 'other',
    ...event,
  }
}
export const readCommit = (commit: CommitRecord): PullRequestTimelineItem => ({
  kind: 'committed',
  id: commit.id,
  authorLogin: null,
  authorAvatarUrl: null,
  createdAt: toTimeOrNull(commit.committed_date),
  body: '',
  htmlUrl: webAddress(commit.web_url),
  commitSubject: commit.title,
  commitSha: commit.id,
  commitAuthorName: commit.author_name ?? null,
})
export const readLabelEvent = (event: LabelEventRecord): PullRequestTimelineItem => ({
  kind: event.action === 'add' ? 'labeled' : 'unlabeled',
  id: `label-${event.id}`,
  authorLogin: event.user?.username ?? null,
  authorAvatarUrl: webAddress(event.user?.avatar_url),
  createdAt: toTime(event.created_at),
  body: '',
  htmlUrl: null,
  label: readLabel(event.label ?? { name: 'a label that is gone' }),
})

const CONCLUSIONS: Record<string, CheckConclusion> = {
  success: 'success',
  failed: 'failure',
  canceled: 'cancelled',
  skipped: 'skipped',
  manual: 'neutral',
}
/**
 * Returns the results of one pipeline. GitLab lists those of all that ever ran for a commit, so a failure would stay after a newer
 * pipeline has passed. Without `pipeline`, the newest counts. Older servers don't tell to which one a result belongs: there, the
 * newest result of each job counts.
 */
export function readPipeline(records: readonly StatusRecord[], pipeline?: number): StatusRecord[] {
  const idOf = ({ pipeline_id: id = 0 }: StatusRecord) => id
  const newest = Math.max(...records.map(idOf))
  const wanted = records.some(record => idOf(record) === pipeline) ? pipeline : newest
  const own = records.filter(record => idOf(record) === wanted).toSorted((a, b) => a.id - b.id)
  return [...new Map(own.map(record => [record.name, record])).values()]
}
export function readCheck(record: StatusRecord): CheckRun {
  const conclusion = CONCLUSIONS[record.status] ?? null
  const isRunning = record.status === 'running'
  return {
    id: record.id,
    name: record.name,
    status: conclusion ? 'completed' : isRunning ? 'in_progress' : 'queued',
    // A job that is allowed to fail doesn't block the merge.
    conclusion: conclusion === 'failure' && record.allow_failure ? 'neutral' : conclusion,
    htmlUrl: webAddress(record.target_url),
    detailsUrl: webAddress(record.target_url),
    appSlug: null,
    appName: null,
    required: !record.allow_failure,
    startedAt: toTimeOrNull(record.started_at),
    completedAt: toTimeOrNull(record.finished_at),
  }
}
