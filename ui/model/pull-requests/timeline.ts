/*
 * Turns raw timeline entries into what a timeline can show. Grouping folds neighbouring commits
 * together and keeps the order of entries, while the descriptor function turns one entry into an
 * icon, a text and an optional object with colour and link. Descriptors are first built with plain
 * strings by kind, and emoji shortcodes are replaced once at the end. The two steps don't depend
 * on each other and share no state.
 */
import type { PullRequestTimelineItem } from '@shared/pull-requests/records.ts'
import { replaceEmojiShortcodes } from '@/model/app/emoji/emoji-short-codes.ts'

/** Number of latest entries shown before older ones are expanded. */
export const TIMELINE_VISIBLE_ITEMS = 20
export const DETAILS_PREVIEW_REVIEWERS = 3
export const DETAILS_PREVIEW_LABELS = 2
/**
 * Frozen because the one array is shared: pushing to it throws instead of filling it for its other
 * users.
 */
export const EMPTY_TIMELINE: readonly PullRequestTimelineItem[] = Object.freeze([])

/** A single entry, or consecutive commits. */
export type PullRequestTimelineGroup =
  | { kind: 'entry'; key: string; entry: PullRequestTimelineItem }
  | { kind: 'commitGroup'; key: string; id: string; entries: PullRequestTimelineItem[] }

/**
 * Commits join only while nothing stands between them. The kinds committed, committed, comment,
 * committed give three groups: two commits, the comment, and one commit.
 */
export function groupTimelineCommits(
  entries: readonly PullRequestTimelineItem[],
): PullRequestTimelineGroup[] {
  const groups: PullRequestTimelineGroup[] = []
  for (const entry of entries) {
    const last = groups.at(-1)
    // Pushing this entry also ends a run of commits, because the next commit then finds a group of
    // another kind at the end.
    if (entry.kind !== 'committed') groups.push({ kind: 'entry', key: `${entry.kind}:${entry.id}`, entry })
    else if (last?.kind === 'commitGroup') last.entries.push(entry)
    else {
      // The group is named after its first commit, so its key stays the same while later commits
      // are appended.
      const id = String(entry.id)
      groups.push({ kind: 'commitGroup', key: `commitGroup:${id}`, id, entries: [entry] })
    }
  }
  return groups
}

/** Parts of the line "{actor} {text} {object}". */
export interface TimelineEventDescriptor {
  icon: string
  text: string
  objectLabel?: string
  objectColor?: string
  href?: string
}

function requestedReviewerName({
  requestedReviewer,
  requestedTeam,
}: Pick<PullRequestTimelineItem, 'requestedReviewer' | 'requestedTeam'>): string | undefined {
  // The reviewer wins over the team; the team is used only if the reviewer is null or undefined.
  return requestedReviewer ?? requestedTeam
}
function titleChangeText({
  fromTitle,
  toTitle,
}: Pick<PullRequestTimelineItem, 'fromTitle' | 'toTitle'>): string {
  if (!toTitle) return 'changed the title'
  // With both titles this reads: changed the title from “A” to “B”. Without the old one it reads:
  // changed the title to “B”.
  return `changed the title ${fromTitle ? `from “${fromTitle}” ` : ''}to “${toTitle}”`
}
function crossReferenceLabel({ source }: Pick<PullRequestTimelineItem, 'source'>): string | undefined {
  // Number 12 gives "#12", preceded by the repository's name if that is known. Without a source
  // there is no label.
  return source && `${source.repoFullName ?? ''}#${source.number}`
}
function labelEventDescriptor(
  { label }: Pick<PullRequestTimelineItem, 'label'>,
  text: string,
): TimelineEventDescriptor {
  // Label events are the ones that carry a colour. If the label is missing, name and colour are
  // undefined and only the text remains.
  return { icon: 'i-lucide-tag', text, objectLabel: label?.name, objectColor: label?.color }
}

/** Describes an event of the timeline; null for comments and reviews, which aren't shown as events. */
function describePullRequestTimelineEvent(entry: PullRequestTimelineItem): TimelineEventDescriptor | null {
  // Builds a descriptor without a colour. An empty or missing link adds no `href` property at all,
  // since spreading a falsy value adds nothing.
  const of = (icon: string, text: string, objectLabel?: string, href?: string | null) => ({
    icon,
    text,
    objectLabel,
    ...(href && { href }),
  })
  switch (entry.kind) {
    case 'comment':
    case 'review':
      return null
    case 'committed':
      return of('i-lucide-git-commit-horizontal', 'added a commit', entry.commitSubject, entry.htmlUrl)
    case 'labeled':
      return labelEventDescriptor(entry, 'added the label')
    case 'unlabeled':
      return labelEventDescriptor(entry, 'removed the label')
    case 'assigned':
      return of('i-lucide-user-plus', 'assigned', entry.assignee)
    case 'unassigned':
      return of('i-lucide-user-minus', 'unassigned', entry.assignee)
    case 'reviewRequested':
      return of('i-lucide-eye', 'requested a review from', requestedReviewerName(entry))
    case 'reviewRequestRemoved':
      return of('i-lucide-eye-off', 'removed the review request for', requestedReviewerName(entry))
    case 'merged':
      return of('i-lucide-git-merge', 'merged this pull request')
    case 'closed':
      return of('i-lucide-circle-slash', 'closed this')
    case 'reopened':
      return of('i-lucide-rotate-ccw', 'reopened this')
    case 'headRefForcePushed':
      return of('i-lucide-git-branch', 'force-pushed the head branch')
    case 'renamed':
      return of('i-lucide-pencil', titleChangeText(entry))
    case 'milestoned':
      return of('i-lucide-milestone', 'added this to the milestone', entry.milestoneTitle)
    case 'demilestoned':
      return of('i-lucide-milestone', 'removed this from the milestone', entry.milestoneTitle)
    case 'crossReferenced':
      return of('i-lucide-link', 'referenced this in', crossReferenceLabel(entry), entry.source?.htmlUrl)
    case 'readyForReview':
      return of('i-lucide-git-pull-request', 'marked this ready for review')
    case 'convertToDraft':
      return of('i-lucide-git-pull-request-draft', 'converted this to draft')
    // A kind without a case of its own still gets a general line, so it isn't mistaken for a
    // comment or review, which give null.
    default:
      return of('i-lucide-circle-dot', 'updated this pull request')
  }
}
/**
 * Replacing shortcodes here covers every case above, including old and new titles, which are part
 * of the text.
 */
export function timelineEventDescriptor(entry: PullRequestTimelineItem): TimelineEventDescriptor | null {
  const event = describePullRequestTimelineEvent(entry)
  if (!event) return null
  // An empty or missing object label skips the replacement and stays as the spread copied it.
  const { objectLabel, text } = event
  return {
    ...event,
    text: replaceEmojiShortcodes(text),
    ...(objectLabel && { objectLabel: replaceEmojiShortcodes(objectLabel) }),
  }
}
