import { reasonOf } from '@shared/errors.ts'
import { type ForgeFields, forgeTerminology } from '@shared/forge-refs.ts'
import type { ForgeCapabilities } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import { replaceEmojiShortcodes } from '@/model/app/emoji/emoji-short-codes.ts'
import { formatRelativeTime } from '@/model/app/texts/relative-time.ts'

const GAP = '...'

/** Shortens a path in the middle: the first folder stays and as many of the last segments as fit. */
export function shortenPath(path: string, max = 44): string {
  if (path.length <= max) return path
  const tail = max <= GAP.length ? path.slice(path.length - max) : GAP + path.slice(GAP.length - max)
  const segments = path.split('/')
  if (segments.length <= 2) return tail
  const build = (from: number) => [segments[0], GAP, ...segments.slice(from)].join('/')
  let from = segments.length - 1
  while (from > 1 && build(from - 1).length <= max) from--
  const candidate = build(from)
  return candidate.length <= max ? candidate : tail
}

type Words = Pick<ForgeCapabilities, 'terminology'> | null | undefined
/** Returns the terms of the pull request's own forge, because a project may have remotes at several forges. */
export const wordsOfForge = (origin: ForgeFields): Words => ({ terminology: forgeTerminology(origin) })
/** The forge's word for a pull request, such as "merge request". */
export const formatPullRequestNoun = (forge: Words): string =>
  forge?.terminology?.pullRequestNoun ?? 'pull request'
/** Refers to a pull request as its forge does, for example "#12" or "acme/tools!12". */
export function formatPullRequestRef(forge: Words, repoLabel: string | null, number: number): string {
  return `${repoLabel ?? ''}${forge?.terminology?.pullRequestPrefix ?? '#'}${number}`
}
/** The pull request's reference, or "this pull request". */
export function formatPullRequestSubject(
  forge: Words,
  reference: { repoFullName: string; number: number } | null,
): string {
  return reference
    ? formatPullRequestRef(forge, reference.repoFullName, reference.number)
    : `this ${formatPullRequestNoun(forge)}`
}

const isBackendGone = (error: unknown): error is Error =>
  error instanceof Error && error.name === 'BackendUnavailableError'
/** Whether the forge, or the backend, gave no answer. The forge may have carried out the request in that case. */
export const isForgeAnswerLost = (error: unknown): boolean =>
  isBackendGone(error) || reasonOf(error) === 'unanswered'

export function forgeRequestErrorText(error: unknown, forgeName: string): string {
  if (typeof error === 'string') return error
  if (isBackendGone(error))
    return `${error.message} It may have arrived all the same: look before you send it again.`
  return error instanceof Error ? error.message : `${forgeName} rejected the request.`
}
export function relativeTimeOrNull(time: string | null | undefined, nowMs: number): string | null {
  return (time && formatRelativeTime(time, nowMs)) || null
}
export const formatCount = (count: number): string => count.toLocaleString('en-US')

/** The name of the head branch. That of a fork is prefixed with the fork's owner. */
export function headBranchLabel({
  headRef,
  headRepoFullName,
  isCrossRepository,
}: Pick<PullRequestDetail, 'headRef' | 'headRepoFullName' | 'isCrossRepository'>): string {
  return isCrossRepository && headRepoFullName ? `${headRepoFullName.split('/')[0]}:${headRef}` : headRef
}

export function formatPullRequestTabLabel(forge: Words, number: number, title?: string | null): string {
  const shown = title?.trim()
  return formatPullRequestRef(forge, null, number) + (shown ? ` ${replaceEmojiShortcodes(shown)}` : '')
}
export const capitalizeFirst = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)
