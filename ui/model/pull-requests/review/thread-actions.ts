/*
 * Turns review threads and timeline entries into one flat target shape, and such a target into the
 * grouped entries of an action menu. The two target builders settle ownership, link, line and
 * copyable text up front, so the menu builder needs neither the thread nor the timeline records.
 * Menu entries carry plain action objects instead of callbacks, and nothing here performs them. No
 * state is kept between calls.
 */
import { DEFAULT_FORGE_REF, forgeDisplayName } from '@shared/forge-refs.ts'
import type { ForgeCapabilityKey } from '@shared/pull-requests/forge-accounts.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { CommentTarget } from '@shared/pull-requests/reactions.ts'
import type { PullRequestTimelineItem } from '@shared/pull-requests/records.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import type { MenuEntry, MenuGroups } from '../../app/menu-entry.ts'
import { isOldSide } from './review-anchors.ts'
import { isSameLogin } from './thread-texts.ts'

/**
 * A null field leaves out the menu entries that need it. The exception is a null line, which
 * merely shortens the copied text to the bare path.
 */
export interface ReviewActionTarget {
  kind: 'thread' | 'comment' | 'timelineComment' | 'review'
  threadId: ForgeItemId | null
  nodeId: string | null
  comment: CommentTarget | null
  url: string | null
  path: string | null
  line: number | null
  isOwn: boolean
  resolved: boolean
  canResolve: boolean
  markdown: string | null
}
export type ThreadMenuAction =
  | { type: 'reply'; threadId: ForgeItemId }
  | { type: 'setResolved'; threadId: ForgeItemId; nodeId: string; resolved: boolean }
  | { type: 'sendToAi'; threadId: ForgeItemId }
  | { type: 'edit' | 'delete'; target: CommentTarget }
  | { type: 'copyLink' | 'copyPath' | 'copyMarkdown'; text: string }
  | { type: 'openOnForge'; url: string }

/**
 * Blank text counts as none, but other text is returned untrimmed, so copied Markdown keeps its
 * outer whitespace: "  " gives null, while " a " stays " a ".
 */
const textOrNull = (text: string | null | undefined) => (text?.trim() ? text : null)
/** The threads to show. Resolved ones may be hidden, but not while the person is writing a reply to them. */
export const listShownThreads = (
  threads: readonly ReviewThread[],
  showResolved: boolean,
  answering: ReadonlySet<ForgeItemId>,
): readonly ReviewThread[] =>
  showResolved ? threads : threads.filter(({ id, isResolved }) => !isResolved || answering.has(id))
/**
 * Needs a node id, because the setResolved action carries one, and an explicit true: a permission
 * that is absent counts as refused.
 */
export const canResolveThread = ({ nodeId, viewerCanResolve }: ReviewThread): boolean =>
  !!nodeId && viewerCanResolve === true

/**
 * A comment id that isn't in the thread gives the same result as null: a target for the whole
 * thread, with no comment, no Markdown and isOwn false. Its link is then that of the first
 * comment, if there is one.
 */
export function buildThreadActionTarget(
  thread: ReviewThread,
  commentId: ForgeItemId | null,
  viewerLogin: string | null,
): ReviewActionTarget {
  const comment = commentId === null ? undefined : thread.comments.find(({ id }) => id === commentId)
  // An outdated thread or one on the old side has a line number that doesn't count lines of the
  // current file, so the target gets no line and the menu copies the path alone.
  const hasCopiedLine = !thread.outdated && !isOldSide(thread.side)
  return {
    kind: comment ? 'comment' : 'thread',
    threadId: thread.id,
    nodeId: thread.nodeId ?? null,
    comment: comment ? { kind: 'reviewComment', id: comment.id } : null,
    url: (comment ?? thread.comments[0])?.htmlUrl || null,
    path: thread.path,
    line: hasCopiedLine ? (thread.line ?? null) : null,
    isOwn: isSameLogin(comment?.authorLogin, viewerLogin),
    resolved: thread.isResolved === true,
    canResolve: canResolveThread(thread),
    markdown: textOrNull(comment?.body),
  }
}
/** The target of an entry's menu; null for events, which have no menu. */
export function buildTimelineActionTarget(
  { kind, id, authorLogin, htmlUrl, body }: PullRequestTimelineItem,
  viewerLogin: string | null,
): ReviewActionTarget | null {
  if (kind !== 'comment' && kind !== 'review') return null
  // A review gets no comment target and never counts as own, which keeps Edit and Delete out of
  // its menu. Its text can still be copied.
  const isComment = kind === 'comment'
  return {
    kind: isComment ? 'timelineComment' : 'review',
    threadId: null,
    nodeId: null,
    comment: isComment ? { kind: 'issueComment', id } : null,
    url: htmlUrl || null,
    path: null,
    line: null,
    isOwn: isComment && isSameLogin(authorLogin, viewerLogin),
    resolved: false,
    canResolve: false,
    markdown: textOrNull(body),
  }
}

export interface ThreadMenuOptions {
  /** Whether shortcuts act on this thread. The menu then shows them. */
  isActive?: boolean
  forgeName?: string
  can?: (key: ForgeCapabilityKey) => boolean
}
/**
 * Builds up to three groups in a fixed order: acting on the thread, copying and opening, changing
 * one's own comment. Capabilities affect just resolving, editing and deleting; the other entries
 * depend on the target alone. Without a `can` function everything is allowed.
 */
export function buildThreadMenuItems(
  target: ReviewActionTarget,
  {
    isActive = false,
    forgeName = forgeDisplayName(DEFAULT_FORGE_REF),
    can = () => true,
  }: ThreadMenuOptions = {},
): MenuGroups<ThreadMenuAction> {
  const { threadId, nodeId, comment, url, path, line, markdown, resolved } = target
  type Entry = MenuEntry<ThreadMenuAction>
  // Spread into an entry, so that on an inactive thread the entry has no command property at all.
  const keys = (command: string) => (isActive ? { command } : {})
  const onThread: Entry[] = []
  if (threadId !== null) {
    onThread.push({
      label: 'Reply',
      icon: 'i-lucide-reply',
      action: { type: 'reply', threadId },
      ...keys('pullRequestReviewReplyToThread'),
    })
    // The action holds the state to set, not the current one: a resolved thread offers "Unresolve"
    // with `resolved: false`. Testing nodeId here also narrows it to a string for the action.
    if (target.canResolve && nodeId && can('threads.resolveReviewThread'))
      onThread.push({
        label: resolved ? 'Unresolve' : 'Resolve',
        icon: resolved ? 'i-lucide-circle' : 'i-lucide-circle-check',
        action: { type: 'setResolved', threadId, nodeId, resolved: !resolved },
        ...keys('pullRequestReviewToggleThreadResolved'),
      })
    onThread.push({
      label: 'Add to AI prompt',
      icon: 'i-lucide-sparkles',
      action: { type: 'sendToAi', threadId },
      ...keys('pullRequestReviewThreadToAi'),
    })
  }

  const toTake: Entry[] = []
  if (url) toTake.push({ label: 'Copy link', icon: 'i-lucide-link', action: { type: 'copyLink', text: url } })
  if (path)
    toTake.push({
      label: line === null ? 'Copy path' : 'Copy path:line',
      icon: 'i-lucide-copy',
      action: { type: 'copyPath', text: line === null ? path : `${path}:${line}` },
    })
  if (markdown && target.kind !== 'thread')
    toTake.push({
      label: 'Copy Markdown',
      icon: 'i-lucide-file-text',
      action: { type: 'copyMarkdown', text: markdown },
    })
  if (url)
    toTake.push({
      label: `Open on ${forgeName}`,
      icon: 'i-lucide-external-link',
      action: { type: 'openOnForge', url },
    })

  const onOwn: Entry[] = []
  // Whole threads have no comment target, so their menu never offers to edit or delete, even if
  // the viewer wrote the first comment.
  if (comment && target.isOwn && target.kind !== 'review') {
    if (can('threads.updateComment'))
      onOwn.push({ label: 'Edit…', icon: 'i-lucide-pencil', action: { type: 'edit', target: comment } })
    if (can('threads.deleteComment'))
      onOwn.push({
        label: 'Delete…',
        icon: 'i-lucide-trash-2',
        color: 'error',
        action: { type: 'delete', target: comment },
      })
  }
  // Empty groups are dropped, so a target with nothing to offer gives an empty array.
  return [onThread, toTake, onOwn].filter(group => group.length > 0)
}
