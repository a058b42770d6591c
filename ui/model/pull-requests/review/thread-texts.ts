/*
 * Describes as text where a thread or an anchor sits in a diff, picks the badge for its side, and
 * compares logins. Thread and anchor texts share the helpers for line ranges and side suffixes, so
 * both read alike.
 */
import type { ReactionContent } from '@shared/pull-requests/reactions.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { isOldSide, type ReviewAnchor } from './review-anchors.ts'

/** Formats the lines of a thread, such as "12" or "10-12". */
const linesText = ({ startLine, line }: { startLine?: number | null; line: number }) =>
  typeof startLine === 'number' && startLine < line ? `${startLine}-${line}` : String(line)
const sideText = (side: string) => (isOldSide(side) ? ' (old)' : ' (new)')

export function formatThreadPath(thread: ReviewThread, shorten = (path: string) => path): string {
  const { outdated, originalLine, startLine, line } = thread
  const path = shorten(thread.path)
  if (outdated) return typeof originalLine === 'number' ? `${path}:${originalLine}` : path
  return typeof line === 'number' ? `${path}:${linesText({ startLine, line })}` : path
}
/**
 * The side is named only next to a current line, so outdated threads get no suffix.
 */
export function formatThreadLocation(thread: ReviewThread): string {
  const hasLine = !thread.outdated && typeof thread.line === 'number'
  return formatThreadPath(thread) + (hasLine ? sideText(thread.side) : '')
}
export const formatAnchor = (anchor: ReviewAnchor): string =>
  `${anchor.path}:${linesText(anchor)}${sideText(anchor.side)}`

export interface ThreadSideBadge {
  icon: string
  label: string
  color: 'error' | 'success'
}
export const threadSideBadge = ({ side }: Pick<ReviewThread, 'side'>): ThreadSideBadge =>
  isOldSide(side)
    ? { icon: 'i-lucide-minus', label: 'On the old side of the diff', color: 'error' }
    : { icon: 'i-lucide-plus', label: 'On the new side of the diff', color: 'success' }

/**
 * Two missing logins don't match; otherwise an unknown viewer would own comments without an
 * author.
 */
export const isSameLogin = (a: string | null | undefined, b: string | null | undefined): boolean =>
  !!a && !!b && a.toLowerCase() === b.toLowerCase()

export const REACTION_SYMBOLS: Readonly<Record<ReactionContent, string>> = {
  '+1': '👍',
  '-1': '👎',
  laugh: '😄',
  hooray: '🎉',
  confused: '😕',
  heart: '❤️',
  rocket: '🚀',
  eyes: '👀',
}
