import { toErrorMessage } from '@shared/errors.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ForgeRef } from '@shared/forge-refs.ts'
import type { CheckRerunTarget, CheckRun } from '@shared/pull-requests/checks.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { ForgeCapabilities, ForgeRepository } from '@shared/pull-requests/forge-accounts.ts'
import type {
  CommentTarget,
  ReactionContent,
  ReactionSummary,
  ReactionTarget,
} from '@shared/pull-requests/reactions.ts'
import type {
  MergeMethod,
  PullRequestDetail,
  PullRequestEdit,
  PullRequestMergeRequest,
  PullRequestMetadataOptions,
  PullRequestSummary,
  PullRequestTimelineData,
} from '@shared/pull-requests/records.ts'
import type {
  ReviewLineComment,
  ReviewSubmission,
  ReviewThread,
  ReviewThreadsResult,
} from '@shared/pull-requests/reviews.ts'
import { ForgeError } from './http.ts'

/**
 * A record as a forge's adapter returns it. The forge's name and the time of reading are left out, because they are added for all
 * forges in the same way.
 */
type Told<T> = Omit<T, keyof ForgeRef | 'repoFullName' | 'number' | 'fetchedAtMs'>
export type ToldTimeline = Told<PullRequestTimelineData>
export interface ToldThread extends ReviewThread {
  /** The commit to which the line numbers belong. Set if the forge doesn't adjust them after a push. */
  writtenAt?: string
}
export type ToldThreads = Omit<Told<ReviewThreadsResult>, 'threads'> & { threads: ToldThread[] }

/** Rights of the signed-in person for a pull request, as far as the forge tells. */
export interface PullRequestRights {
  merge: boolean
  /** True if the person may push to the pull request's branch. */
  pushHead: boolean
  /** True if the person may change the title, the description and the state. */
  update: boolean
  /** False if the forge can't reopen closed pull requests. Undefined means that it can. */
  reopen?: boolean
  label: boolean
  mergeMethods: MergeMethod[]
  deleteBranchOnMerge: boolean
  deleteHeadBranch: boolean
  enableAutoMerge: boolean
  disableAutoMerge: boolean
  /** True if merging only adds the pull request to a merge queue. */
  mergeQueue: boolean
  queued: boolean
  draft: boolean
}
export interface PullRequestFacts {
  detail: Omit<PullRequestDetail, keyof ForgeRef | 'fetchedAtMs'>
  rights: PullRequestRights
  /** The target branch's commit as it was before the merge. */
  baseSha: string | null
  /** The repository from which git can fetch the head (the pull request's last commit), if the forge itself has no ref for it. */
  headCloneUrl: string | null
}

export interface ForgeViewer {
  login: string
  name: string | null
  avatarUrl: string | null
  /** Rights of the token. Null if the forge doesn't list them. */
  scopes: string[] | null
}

export interface NewPullRequest {
  title: string
  body: string
  base: string
  head: string
  /** The fork that has the branch. Null if the branch is in the same repository. */
  headRepoFullName: string | null
  draft: boolean
}

export interface Difference {
  add: string[]
  remove: string[]
}
/**
 * A line of a diff, with its number in both files. If only one file has the line, the other number is that of the line that
 * follows there.
 */
export interface PlacedLine {
  mark: '+' | '-' | ' '
  oldLine: number
  newLine: number
}
/** A comment with its position in the diff. Some forges need more than the line's number. */
export interface PlacedComment extends ReviewLineComment {
  previousPath: string | null
  at: PlacedLine | null
  startsAt: PlacedLine | null
}
export type PlacedReview = Omit<ReviewSubmission, 'comments'> & { comments: PlacedComment[] }
export type PullRequestChange =
  | { kind: 'merge'; request: PullRequestMergeRequest }
  | { kind: 'enableAutoMerge'; request: PullRequestMergeRequest }
  | { kind: 'disableAutoMerge' }
  | { kind: 'setDraft'; draft: boolean }
  | { kind: 'setOpen'; open: boolean }
  | { kind: 'edit'; edit: PullRequestEdit }
  | { kind: 'comment'; body: string }
  | { kind: 'editComment'; target: CommentTarget; body: string }
  | { kind: 'deleteComment'; target: CommentTarget }
  | ({ kind: 'labels' } & Difference)
  | ({ kind: 'assignees' | 'reviewers' } & Difference)
  | { kind: 'react'; target: ReactionTarget; content: ReactionContent }
  | { kind: 'rerun'; target: CheckRerunTarget }
  | { kind: 'review'; submission: PlacedReview }
  | { kind: 'lineComment'; commitId: string; comment: PlacedComment }
  | { kind: 'reply'; inReplyTo: ForgeItemId; body: string }
  | { kind: 'resolve'; threadNodeId: string; resolved: boolean }
  | { kind: 'viewed'; paths: readonly string[]; viewed: boolean; commitId: string }

export interface ChangeResult {
  reactions?: ReactionSummary
  /** Why the branch couldn't be deleted after the merge. Undefined if it was deleted or was to stay. */
  headBranchDeleteError?: string
  /** Set if a merge was only added to the merge queue. */
  isQueued?: boolean
}

export interface WantedLists {
  repoFullName: string
  filters: readonly PullRequestFilter[]
}
export type Lists = Partial<Record<PullRequestFilter, PullRequestSummary[]>>

/**
 * Adapter for a forge (GitHub, GitLab and others) and the person's account there. All other code works the same for every forge.
 */
export interface Forge {
  readonly capabilities: ForgeCapabilities
  /** Returns the ref under which git can fetch the last commit of a pull request. Null if the forge has no such ref. */
  pullRef(number: number): string | null
  /**
   * Returns the ref of a pull request's merge result. For forges that have no ref for its last commit. It still exists after the
   * branch was deleted.
   */
  mergeRef?(number: number): string
  whoAmI(): Promise<ForgeViewer>
  findRepositories(query: string | null, limit: number): Promise<ForgeRepository[]>
  /**
   * Reads lists of pull requests from several repositories, in as few requests as possible. The answer has the order of `wanted`.
   * A list that can't be read is missing.
   */
  readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]>
  readFacts(repoFullName: string, number: number): Promise<PullRequestFacts>
  readTimeline(repoFullName: string, number: number): Promise<ToldTimeline>
  /** Reads the checks of a commit. Null if the forge doesn't know the commit. */
  readChecks(repoFullName: string, sha: string, number: number | null): Promise<CheckRun[] | null>
  readThreads(repoFullName: string, number: number): Promise<ToldThreads>
  readViewedFiles(repoFullName: string, number: number): Promise<string[]>
  readOptions(repoFullName: string): Promise<PullRequestMetadataOptions>
  /** Finds people and labels by a part of their names. For forges where `readOptions` returns only the first ones. */
  searchOptions?: (repoFullName: string, text: string) => Promise<PullRequestMetadataOptions>
  /** Finds the pull request of a branch: an open one, or else the newest. */
  findForBranch(
    repoFullName: string,
    headRepoFullName: string,
    branch: string,
  ): Promise<PullRequestSummary | null>
  defaultBranch(repoFullName: string): Promise<string>
  ownerPicture(repoFullName: string): Promise<string | null>
  open(repoFullName: string, wanted: NewPullRequest): Promise<number>
  change(repoFullName: string, number: number, change: PullRequestChange): Promise<ChangeResult>
  /** Uploads a file for a comment. Returns the Markdown text that shows it. */
  upload?(repoFullName: string, file: { name: string; contentType: string; data: Buffer }): Promise<string>
}

/**
 * Tells if a pull request comes from the repository `wanted`. `from` is null if its fork was deleted. The name of the target
 * repository itself isn't compared, because a remote may still have a former one.
 */
export const comesFrom = (
  { from, isFork }: { from: string | null | undefined; isFork: boolean | undefined },
  wanted: string,
  target: string,
): boolean => (isFork ? from : target)?.toLowerCase() === wanted.toLowerCase()

/**
 * Turns an id into a number, unless it is too large to be exact. The page compares ids, and gets some of them from attributes, as
 * text.
 */
export function toItemId(id: string | number): ForgeItemId {
  const number = Number(id)
  return /^[1-9]\d*$/.test(String(id)) && Number.isSafeInteger(number) ? number : id
}

/**
 * Refuses a change if the pull request has other commits than the person saw. Comments would stand at other lines, for example.
 * Forges may shorten commit ids, so only the beginnings are compared.
 */
export function requireSeen(headSha: string | null | undefined, seen: string): void {
  if (!headSha || seen.startsWith(headSha) || headSha.startsWith(seen)) return
  throw new ForgeError(
    'failed',
    'It has new commits that you may not have seen. Look at them, then try again.',
  )
}

/**
 * Sends a review to a forge that takes its texts only one by one. If any part fails, the texts are deleted again. They are looked up
 * for that, because one without an answer may have arrived, too. If they can't be deleted, the person is asked before sending again.
 */
export async function sendInParts<Text extends { id: number }>(
  texts: readonly unknown[],
  send: () => Promise<unknown>,
  /** Reads the person's own comments with the same texts. */
  readOwn: () => Promise<Text[]>,
  remove: (text: Text) => Promise<unknown>,
): Promise<void> {
  const known = new Set((texts.length ? await readOwn() : []).map(({ id }) => id))
  try {
    await send()
  } catch (error) {
    try {
      for (const text of texts.length ? await readOwn() : []) if (!known.has(text.id)) await remove(text)
    } catch {
      const text = `${toErrorMessage(error)} A part of your review may have arrived. Look before you try again.`
      throw new ForgeError('failed', text, { isUnanswered: true, reason: 'unanswered' })
    }
    throw error
  }
}

/** Writes a time in UTC without fractions of a second, because times are compared as text. */
export const toTime = (time: string | number | Date): string =>
  new Date(time).toISOString().replace(/\.\d+Z$/, 'Z')
export const toTimeOrNull = (time: string | null | undefined): string | null => (time ? toTime(time) : null)
