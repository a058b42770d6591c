import { forgeDisplayName } from '@shared/forge-refs.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import type { ReviewLineComment, ReviewSubmission, ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import {
  type ChangeResult,
  type Difference,
  type PullRequestChange,
  type PullRequestFacts,
  requireSeen,
} from './forges/forge.ts'
import { ForgeError } from './forges/http.ts'
import type { Kept } from './kept-answers.ts'
import type { LocalPulls } from './local-pulls.ts'
import { hasConflicts } from './pull-actions.ts'
import type { OfPull, Place, PullReader } from './pull-reader.ts'

/** A comment or review as the page sends it. Its position in the diff is added later. */
export type ReviewChange =
  | Extract<PullRequestChange, { kind: 'reply' | 'resolve' }>
  | { kind: 'review'; submission: ReviewSubmission }
  | { kind: 'lineComment'; commitId: string; comment: ReviewLineComment }

type Part = 'timeline' | 'threads' | 'checks'
/** For each kind of change, the parts of a pull request that it affects. They are read again afterwards. */
const TOUCHED: Record<PullRequestChange['kind'], readonly Part[]> = {
  merge: ['timeline'],
  enableAutoMerge: [],
  disableAutoMerge: [],
  setDraft: ['timeline'],
  setOpen: ['timeline'],
  edit: ['timeline'],
  comment: ['timeline'],
  editComment: ['timeline', 'threads'],
  deleteComment: ['timeline', 'threads'],
  labels: ['timeline'],
  assignees: ['timeline'],
  reviewers: ['timeline'],
  react: ['timeline', 'threads'],
  rerun: ['checks'],
  review: ['threads', 'timeline'],
  lineComment: ['threads', 'timeline'],
  reply: ['threads'],
  resolve: ['threads'],
  viewed: [],
}

/**
 * Changes whose result is only visible in the parts that `TOUCHED` lists, for example a new comment. The page must get these
 * parts before the answer.
 */
const SHOWN_BY_PARTS: ReadonlySet<PullRequestChange['kind']> = new Set([
  'comment',
  'editComment',
  'deleteComment',
])

export function difference(known: readonly string[], wanted: readonly string[]): Difference {
  const isIn = (list: readonly string[], name: string) =>
    list.some(other => other.toLowerCase() === name.toLowerCase())
  return {
    add: wanted.filter(name => !isIn(known, name)),
    remove: known.filter(name => !isIn(wanted, name)),
  }
}

/** Refuses unusual ids, because they become a part of the forge's addresses. */
function requirePlainIds(change: PullRequestChange | ReviewChange): void {
  const target = 'target' in change ? change.target : undefined
  const ids = [
    target && 'id' in target ? target.id : undefined,
    target && 'checkRunId' in target ? target.checkRunId : undefined,
    target && 'runId' in target ? target.runId : undefined,
    'inReplyTo' in change ? change.inReplyTo : undefined,
  ]
  if (ids.some(id => id !== undefined && !/^[\w=-]+$/.test(String(id))))
    throw new Error('This has no valid id.')
}

/** Explains why the forge has refused to merge, by the current state of the pull request. */
function explainMerge(error: ForgeError, { detail }: PullRequestFacts, headSha: string): Error {
  const by = detail.mergedBy ? `${detail.mergedBy} has` : 'Somebody has'
  if (detail.summary.merged) return new Error(`${by} merged this a moment ago.`)
  if (detail.summary.state === 'closed') return new Error('It was closed meanwhile. Reopen it to merge it.')
  if (detail.headSha !== headSha)
    return new Error('It has new commits that you may not have seen. Look at them, then merge again.')
  if (hasConflicts(detail))
    return new Error(
      `It has conflicts with ${detail.baseRef} now. Settle them in the branch, then merge again.`,
    )
  return error
}

/** Marks a pull request as merged. The forge has said so, but may still give the state from before. */
function asMerged({ value, ...kept }: Kept<PullRequestFacts>): Kept<PullRequestFacts> {
  const { detail } = value
  const summary = { ...detail.summary, state: 'closed' as const, merged: true }
  return { ...kept, value: { ...value, detail: { ...detail, summary } } }
}

interface FileMark {
  viewed: boolean
  /** The newest commit that the person saw. */
  commitId: string
}

export class PullChanges {
  private readonly last = new Map<string, Promise<unknown>>()

  constructor(
    private readonly reader: PullReader,
    private readonly local: LocalPulls,
  ) {}

  /** Runs changes with the same key one after the other. Otherwise, two clicks on a reaction could overtake each other. */
  private async inTurn<T>(key: string, change: () => Promise<T>): Promise<T> {
    const before = this.last.get(key) ?? Promise.resolve()
    const run = before.then(change, change)
    this.last.set(key, run)
    const forget = () => this.last.get(key) === run && this.last.delete(key)
    run.then(forget, forget)
    return await run
  }

  private async refresh(place: Place, number: number, { kind }: PullRequestChange): Promise<void> {
    await this.reader.refreshParts(place, number, TOUCHED[kind])
  }

  /**
   * Sends a change to the forge. If no answer comes, it isn't sent again, because the forge may have carried it out, and a
   * comment would appear twice. The person sees what the forge has by then, and decides.
   */
  private async send(place: Place, number: number, change: PullRequestChange): Promise<ChangeResult> {
    try {
      return await place.forge.change(place.repo.repoFullName, number, change)
    } catch (error) {
      if (!(error instanceof ForgeError) || !error.isUnanswered) throw error
      void this.refresh(place, number, change).catch(() => {})
      // For a review that was sent in parts, the message is already complete.
      if (error.reason === 'unanswered') throw error
      const text = `${forgeDisplayName(place.repo)} didn't answer, but may have done it. Look before you try again.`
      throw new ForgeError(error.kind, text, { isUnanswered: true, reason: 'unanswered' })
    }
  }

  /** Sends a change that refers to the commit that the person saw. */
  private async sendSeen(place: Place, number: number, change: PullRequestChange): Promise<void> {
    try {
      await this.send(place, number, change)
    } catch (error) {
      // New commits may be the reason. Then the page shows them, and moves the comments with their lines.
      void this.reader.facts(place, number, true).catch(() => {})
      throw error
    }
  }

  /** Makes a change and returns the updated pull request. Its other parts (conversation, threads, checks) are sent as events. */
  async apply(
    of: OfPull,
    wanted: PullRequestChange | ((facts: PullRequestFacts) => PullRequestChange),
  ): Promise<ChangeResult & { pullRequest: PullRequestDetail }> {
    const { number } = of
    const place = await this.reader.findPull(of, true)
    return await this.inTurn(`${place.repo.repoFullName}#${number}`, async () => {
      const before = await this.reader.facts(place, number, false)
      const change = typeof wanted === 'function' ? wanted(before.value) : wanted
      requirePlainIds(change)
      const isIdle = 'add' in change && !change.add.length && !change.remove.length
      let result: ChangeResult = {}
      try {
        if (!isIdle) result = await this.send(place, number, change)
      } catch (error) {
        if (change.kind !== 'merge' || !(error instanceof ForgeError)) throw error
        const now = await this.reader.factsAnew(place, number).catch(() => before)
        // Reads the conversation again, because it shows who has merged or closed the pull request meanwhile.
        void this.refresh(place, number, change).catch(() => {})
        const isDone = error.isUnanswered && now.value.detail.summary.merged
        if (!isDone) throw explainMerge(error, now.value, change.request.headSha)
        if (change.request.deleteBranch) result = { headBranchDeleteError: error.message }
      }
      const told = this.refresh(place, number, change).catch(() => {})
      // The change is made. That the forge can't be read just now is no error.
      const read: Kept<PullRequestFacts> = await this.reader.factsAnew(place, number).catch(() => before)
      const after = change.kind === 'merge' && !result.isQueued ? asMerged(read) : read
      if (SHOWN_BY_PARTS.has(change.kind)) await told
      return { ...result, pullRequest: this.reader.toDetail(place, after) }
    })
  }

  private async place(place: Place, number: number, change: ReviewChange): Promise<PullRequestChange> {
    if (change.kind === 'lineComment') {
      const [comment] = await this.local.place(place, number, change.commitId, [change.comment])
      return { ...change, comment: comment! }
    }
    if (change.kind !== 'review') return change
    const { submission } = change
    const { commitId, comments, event, body } = submission
    if (event === 'comment' && !body && !comments.length)
      throw new Error('Write a comment first, or choose another verdict.')
    if (event === 'approve')
      requireSeen((await this.reader.factsAnew(place, number)).value.detail.headSha, commitId)
    const placed = await this.local.place(place, number, commitId, comments)
    return { kind: 'review', submission: { ...submission, comments: placed } }
  }

  /**
   * Sends a review or a comment to the forge. Resolves once the page has received the threads that contain it: the page then
   * removes the draft, and the text would be visible nowhere if the threads came later.
   */
  async review(of: OfPull, wanted: ReviewChange): Promise<null> {
    requirePlainIds(wanted)
    const { number } = of
    const place = await this.reader.findPull(of, true)
    const change = await this.place(place, number, wanted)
    await this.sendSeen(place, number, change)
    const refreshed = this.refresh(place, number, change)
    if (change.kind === 'review') void this.followReview(place, number, change.submission).catch(() => {})
    await refreshed.catch(() => {})
    return null
  }

  /** Files that are about to be marked as viewed, by pull request. */
  private readonly marks = new Map<string, FileMark & { paths: string[]; sent: Promise<void> }>()
  /**
   * Marks a file as viewed. If the person marks a group, the page sends each file separately. Forges would refuse hundreds of
   * requests, so the files are collected and sent together.
   */
  async markViewed(place: Place, number: number, path: string, mark: FileMark): Promise<null> {
    const key = `${place.repo.repoFullName}#${number} viewed`
    const waiting = this.marks.get(key)
    if (waiting?.viewed === mark.viewed && waiting.commitId === mark.commitId) {
      waiting.paths.push(path)
      await waiting.sent
      return null
    }
    const paths = [path]
    const sent = this.inTurn(key, async () => {
      if (this.marks.get(key)?.paths === paths) this.marks.delete(key)
      await this.sendSeen(place, number, { kind: 'viewed', paths, ...mark })
      await this.reader.noteViewed(place, number, paths, mark.viewed)
    })
    this.marks.set(key, { ...mark, paths, sent })
    await sent
    return null
  }

  private async followReview(
    place: Place,
    number: number,
    { event }: { event: ReviewVerdict },
  ): Promise<void> {
    const { value } = await this.reader.factsAnew(place, number)
    // A comment counts as an answer to the review request only at GitHub.
    if (event !== 'comment' || place.repo.forge === 'github') this.reader.noteReview(place, value)
  }

  async react(of: OfPull, change: PullRequestChange & { kind: 'react' }) {
    requirePlainIds(change)
    const { number } = of
    const place = await this.reader.findPull(of, true)
    const { target } = change
    return await this.inTurn(`${place.repo.repoFullName}#${number} ${target.kind} ${target.id}`, async () => {
      const { reactions } = await this.send(place, number, change)
      void this.refresh(place, number, change).catch(() => {})
      if (!reactions) throw new Error('This forge has no reactions.')
      return { target, summary: reactions }
    })
  }

  async rerun(of: OfPull, change: PullRequestChange & { kind: 'rerun' }) {
    requirePlainIds(change)
    const { number } = of
    const place = await this.reader.findPull(of, true)
    await this.send(place, number, change)
    await this.refresh(place, number, change).catch(() => {})
    return await this.reader.checks(place, number, false)
  }
}
