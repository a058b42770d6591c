import { reasonOf } from '@shared/errors.ts'
import { forgeDisplayName, forgeItemKey } from '@shared/forge-refs.ts'
import type { ReviewSubmission } from '@shared/pull-requests/reviews.ts'
import { diffCommentKey, listUnsentComments } from '@shared/pull-requests/unsent-comments.ts'
import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'
import type { PullReader } from './pull-reader.ts'

/**
 * Place of comments and reviews without an answer, so the forge may have them. They are stored, because the backend itself may end
 * before the answer comes.
 */
const UNANSWERED = ['pull-requests', 'unanswered-comments'] as const
/** After a day, the person has long seen what arrived. The same text is then meant as a new comment. */
const FORGOTTEN_AFTER_MS = 24 * 60 * 60_000

interface OfPull {
  cwd: string
  number: number
}
/** A comment, or the summary or verdict of a review. */
interface Part {
  /** The conversation, thread or line to which the text belongs. */
  place: string
  text: string
  /** In the diff, the commit that the person saw. */
  commitId?: string
}
interface Unanswered extends Part {
  pullRequest: string
  sentAtMs: number
}
interface Comment extends OfPull, Pick<Part, 'commitId'> {
  /** Returns the key of the comment's draft in a project. */
  keyOf: (projectId: string) => string
  body: string
}

/** Tells if a part would appear a second time. New commits move comments to other lines, so then only the texts are compared. */
function isSame(sent: Part, now: Part): boolean {
  const isMoved = !!sent.commitId && !!now.commitId && sent.commitId !== now.commitId
  // A further comment on a line is added to the text of the first.
  return (isMoved || sent.place === now.place) && now.text.includes(sent.text)
}

/**
 * Drafts of comments on pull requests, shared by all windows and phones, so that a comment begun on the phone can be finished at
 * the desk.
 */
export function createCommentDrafts(backend: Pick<Backend, 'database' | 'emit'>, reader: PullReader) {
  const { list, update } = createSharedTexts(backend, ['pull-requests', 'comment-drafts'], {
    fromPages: ({ paneDrafts }) => listUnsentComments((paneDrafts ?? []) as never[]),
    tell: change => backend.emit('git:pull-request-comment-draft', change),
  })

  const documents = () => backend.database.documents
  // Earlier versions stored plain texts. They have no time, and are left out, too.
  const listUnanswered = () =>
    (documents().get<Unanswered[]>(...UNANSWERED) ?? []).filter(
      ({ sentAtMs }) => sentAtMs > Date.now() - FORGOTTEN_AFTER_MS,
    )
  const running = new Map<string, Promise<unknown>>()
  /** The last review of each pull request. A second press on "Approve" must not approve again. */
  const lastReviews = new Map<string, string>()

  /**
   * Sends a comment or review. If the forge may have a part of it already, it is refused, but only once: sending it again is the
   * person's decision.
   */
  async function send<T>(
    kind: 'comment' | 'review',
    { cwd, number }: OfPull,
    parts: readonly Part[],
    request: () => Promise<T>,
  ): Promise<T> {
    const { repo } = await reader.require(cwd)
    const pullRequest = forgeItemKey('', { ...repo, number })
    const id = JSON.stringify([pullRequest, parts])
    // If the page is reloaded before the forge answers, it still shows the draft. A second call then gets the first one's answer.
    const same = running.get(id) as Promise<T> | undefined
    if (same) return await same

    const isRepeated = (part: Part) =>
      listUnanswered().some(sent => sent.pullRequest === pullRequest && isSame(sent, part))
    const forget = () => {
      const others = listUnanswered().filter(
        sent => sent.pullRequest !== pullRequest || !parts.some(part => isSame(sent, part)),
      )
      documents().put(...UNANSWERED, others)
    }
    const isLast = lastReviews.get(pullRequest) === id
    if (isLast || parts.some(isRepeated)) {
      const what = isLast || parts.every(isRepeated) ? 'This' : 'A part of this'
      lastReviews.delete(pullRequest)
      forget()
      throw new Error(
        `${what} ${kind} was already sent to ${forgeDisplayName(repo)}. If it did not appear there, press the same button again to send it a second time.`,
      )
    }

    const sent = parts.map(part => ({ ...part, pullRequest, sentAtMs: Date.now() }))
    documents().put(...UNANSWERED, [...listUnanswered(), ...sent])
    const run = request()
    running.set(id, run)
    try {
      const answer = await run
      forget()
      if (kind === 'review') lastReviews.set(pullRequest, id)
      return answer
    } catch (error) {
      if (reasonOf(error) !== 'unanswered') forget()
      throw error
    } finally {
      running.delete(id)
    }
  }
  return {
    handlers: {
      list_pull_request_comment_drafts: list,
      update_pull_request_comment_draft: update,
    } satisfies Handlers,
    /** Posts a comment and clears its draft. */
    async post<T>({ keyOf, body, commitId, ...of }: Comment, request: () => Promise<T>): Promise<T> {
      const text = body.trim()
      const answer = await send('comment', of, [{ place: keyOf(''), text, commitId }], request)
      const projects = listProjects(documents()).filter(({ path }) => path === of.cwd)
      for (const key of projects.map(project => keyOf(project.id))) {
        const draft = list()[key]
        if (draft?.trim() === text) update({ key, text: '', over: draft })
      }
      return answer
    },
    postReview<T>(of: OfPull, submission: ReviewSubmission, request: () => Promise<T>): Promise<T> {
      const { body, comments, commitId, event } = submission
      const parts: Part[] = comments.map(({ path, side, line, body: text }) => ({
        place: diffCommentKey('', of.number, path, side, line),
        text,
        commitId,
      }))
      if (body) parts.push({ place: 'summary', text: body, commitId })
      if (event !== 'comment') parts.push({ place: 'verdict', text: `${event} ${commitId}` })
      return send('review', of, parts, request)
    },
  }
}
