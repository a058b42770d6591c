import type { PullRequestSummary, PullRequestTimelineItem } from '@shared/pull-requests/records.ts'
import { toTime, toTimeOrNull } from '../forge.ts'
import { webAddress } from '../http.ts'
import type { CommentRecord, CommitRecord, PullRecord, ReviewerRecord } from './records.ts'

export function readSummary(record: PullRecord, repoFullName: string): PullRequestSummary {
  const { assignees, state = 'open' } = record
  const asked = assignees ?? []
  return {
    number: record.number,
    title: record.title,
    state: state === 'open' ? 'open' : 'closed',
    draft: record.draft ?? false,
    merged: state === 'merged',
    authorLogin: record.user?.login ?? null,
    authorAvatarUrl: webAddress(record.user?.avatar_url),
    labels: (record.labels ?? []).map(({ name, color = '' }) => ({ name, color: color.replace('#', '') })),
    updatedAt: toTime(record.updated_at ?? record.created_at ?? 0),
    htmlUrl: webAddress(record.html_url) ?? '',
    repoFullName,
    headRef: record.head?.ref,
    isCrossRepository: record.head?.repo?.full_name?.toLowerCase() !== repoFullName.toLowerCase(),
    baseRef: record.base?.ref,
    reviewDecision: !asked.length
      ? null
      : asked.every(({ accept }) => accept)
        ? 'approved'
        : 'reviewRequired',
    mergeable: record.mergeable,
  }
}

/**
 * Puts the file's name before the text of a comment on a line. The comment can't be shown at the line itself, because Gitee
 * counts positions in a way of its own.
 */
export const nameFile = (path: string, line: number | null, body: string) =>
  `\`${path}\`${line ? `, line ${line}` : ''}:\n\n${body}`
export const readComment = (record: CommentRecord): PullRequestTimelineItem => ({
  kind: 'comment',
  id: record.id,
  body: record.path ? nameFile(record.path, null, record.body ?? '') : (record.body ?? ''),
  authorLogin: record.user?.login ?? null,
  authorAvatarUrl: webAddress(record.user?.avatar_url),
  createdAt: toTime(record.created_at),
  htmlUrl: webAddress(record.html_url),
})
/** Reads an approval. It has no time, because the API doesn't give one. */
export const readApproval = ({
  accept,
  login,
  avatar_url: avatar,
}: ReviewerRecord): PullRequestTimelineItem[] =>
  accept
    ? [
        {
          kind: 'review',
          state: 'approved',
          id: `approval-${login}`,
          authorLogin: login,
          authorAvatarUrl: webAddress(avatar),
          createdAt: null,
          body: '',
          htmlUrl: null,
        },
      ]
    : []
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
