import { reasonOf } from '@shared/errors.ts'
import { forgeDisplayName, forgeItemKey } from '@shared/forge-refs.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { ReviewSubmission } from '@shared/pull-requests/reviews.ts'
import {
  diffCommentKey,
  isDiffCommentKey,
  listUnsentComments,
} from '@shared/pull-requests/unsent-comments.ts'
import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'
import type { OfPull, PullReader } from './pull-reader.ts'

/**
 * Place of comments and reviews that the forge may have, though a page still shows them as unsent. They are stored, because the
 * backend itself may end before the answer comes.
 */
const SENT = ['pull-requests', 'unanswered-comments'] as const
/** After a day, the person has long seen what arrived. The same text is then meant as a new comment. */
const FORGOTTEN_AFTER_MS = 24 * 60 * 60_000

/** A comment, or the summary or verdict of a review. */
interface Part {
  /** The conversation, thread or line to which the text belongs. */
  place: string
  text: string
  /** In the diff, the commit that the person saw. */
  commitId?: string
}
interface Sent extends Part {
  pullRequest: string
  sentAtMs: number
  /** The forge has accepted the review. A page that was reloaded before still shows its texts as unsent. */
  isAnswered?: boolean
}
interface Comment extends OfPull, Pick<Part, 'commitId'> {
  /** Returns the key of the comment's draft in a project. */
  keyOf: (projectId: string) => string
  body: string
}

/** Tells if a part would appear a second time. New commits move comments to other lines, so then only the texts are compared. */
function isSame(sent: Sent, now: Part): boolean {
  const isMoved = !!sent.commitId && !!now.commitId && sent.commitId !== now.commitId
  // Each new version may well be approved with the same words.
  if (isMoved && sent.isAnswered) return false
  // A further comment on a line is added to the text of the first.
  return (isMoved || sent.place === now.place) && now.text.includes(sent.text)
}

/**
 * Drafts of comments on pull requests, shared by all windows and phones, so that a comment begun on the phone can be finished at
 * the desk.
 */
export function createCommentDrafts(backend: Pick<Backend, 'database' | 'emit'>, reader: PullReader) {
  const shareTexts = (name: string, isMeant: (key: string) => boolean) =>
    createSharedTexts(backend, ['pull-requests', name], {
      fromPages({ paneDrafts }) {
        const texts = Object.entries(listUnsentComments((paneDrafts ?? []) as never[]))
        return Object.fromEntries(texts.filter(([key]) => isMeant(key)))
      },
      tell: change => backend.emit('git:pull-request-comment-draft', change),
    })
  const talk = shareTexts('comment-drafts', key => !isDiffCommentKey(key))
  // Earlier versions can't read the keys of comments in the diff, and delete these texts from the record above. If the person used
  // such a version for a while, the page would then take its own texts for deleted, too.
  const inDiff = shareTexts('diff-comment-drafts', isDiffCommentKey)
  const list = () => ({ ...talk.list(), ...inDiff.list() })
  const update: typeof talk.update = change => (isDiffCommentKey(change.key) ? inDiff : talk).update(change)

  const documents = () => backend.database.documents
  // Earlier versions stored plain texts. They have no time, and are left out, too.
  const listSent = () =>
    (documents().get<Sent[]>(...SENT) ?? []).filter(
      ({ sentAtMs }) => sentAtMs > Date.now() - FORGOTTEN_AFTER_MS,
    )
  const storeSent = (sent: readonly Sent[]) => documents().put(...SENT, sent)
  const running = new Map<string, Promise<unknown>>()

  /**
   * Sends a comment or review. If the forge may have a part of it already, it is refused, but only once: sending it again is the
   * person's decision.
   */
  async function send<T>(
    kind: 'comment' | 'review',
    of: OfPull,
    parts: readonly Part[],
    request: () => Promise<T>,
  ): Promise<T> {
    const { repo } = await reader.findPull(of)
    const pullRequest = forgeItemKey('', { ...repo, number: of.number })
    const id = JSON.stringify([pullRequest, parts])
    // If the page is reloaded before the forge answers, it still shows the draft. A second call then gets the first one's answer.
    const same = running.get(id) as Promise<T> | undefined
    if (same) return await same

    const isOfPull = (sent: Sent) => sent.pullRequest === pullRequest
    const isRepeated = (part: Part) => listSent().some(sent => isOfPull(sent) && isSame(sent, part))
    const isIncluded = (sent: Sent) => isOfPull(sent) && parts.some(part => isSame(sent, part))
    const forget = () => storeSent(listSent().filter(sent => !isIncluded(sent)))
    /** Keeps only the last answered review, because each review sends everything that a page shows as unsent. */
    function keepAnswered(): void {
      const others = listSent().filter(sent => !isOfPull(sent) || !sent.isAnswered)
      storeSent(others.map(sent => (isIncluded(sent) ? { ...sent, isAnswered: true } : sent)))
    }
    if (parts.some(isRepeated)) {
      const what = parts.every(isRepeated) ? 'This' : 'A part of this'
      forget()
      throw new Error(
        `${what} ${kind} was already sent to ${forgeDisplayName(repo)}. If it did not appear there, press the same button again to send it a second time.`,
      )
    }

    const sent = parts.map(part => ({ ...part, pullRequest, sentAtMs: Date.now() }))
    storeSent([...listSent(), ...sent])
    const run = request()
    running.set(id, run)
    try {
      const answer = await run
      if (kind === 'review') keepAnswered()
      else forget()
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
        place: diffCommentKey('', pullRequestId(of), path, side, line),
        text,
        commitId,
      }))
      if (body) parts.push({ place: 'summary', text: body, commitId })
      // The same verdict with other texts is a new one.
      if (event !== 'comment')
        parts.push({ place: 'verdict', text: JSON.stringify([event, commitId, parts]) })
      return send('review', of, parts, request)
    },
  }
}
