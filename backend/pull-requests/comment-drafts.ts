import { reasonOf } from '@shared/errors.ts'
import { forgeDisplayName, forgeItemKey } from '@shared/forge-refs.ts'
import type { ReviewSubmission } from '@shared/pull-requests/reviews.ts'
import { listUnsentComments } from '@shared/pull-requests/unsent-comments.ts'
import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'
import type { PullReader } from './pull-reader.ts'

/**
 * Place of the comments and reviews that were sent without an answer, so the forge may have them. They are stored, because the
 * backend itself may end before the answer comes.
 */
const SENT = ['pull-requests', 'unanswered-comments'] as const
const MOST_SENT = 100
interface Sent {
  id: string
  pullRequest: string
  texts: string[]
}

interface OfPull {
  cwd: string
  number: number
}
interface Comment extends OfPull {
  /** Returns the key of the comment's draft in a project. */
  keyOf: (projectId: string) => string
  body: string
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
  const listSent = () => documents().get<Sent[]>(...SENT) ?? []
  const setSent = (all: Sent[]) => documents().put(...SENT, all.slice(-MOST_SENT))
  const forget = ({ id }: Sent) => setSent(listSent().filter(sent => sent.id !== id))
  const running = new Map<string, Promise<unknown>>()

  /**
   * Sends a comment or review. If the forge may have one of its texts already, it is refused, but only once: sending the text again
   * is the person's decision. If the page is reloaded before the forge answers, it still shows the draft. A second call then gets
   * the first one's answer.
   */
  async function send<T>(
    kind: 'comment' | 'review',
    { cwd, number }: OfPull,
    content: unknown,
    texts: string[],
    request: () => Promise<T>,
  ): Promise<T> {
    const { repo } = await reader.require(cwd)
    const pullRequest = forgeItemKey('', { ...repo, number })
    const id = JSON.stringify([pullRequest, content])
    const known = running.get(id) as Promise<T> | undefined
    if (known) return await known
    // A further comment on a line is added to the text of the first, so only the beginnings are compared. Requests that still run
    // are left out, because the same word may answer several threads.
    const isAgain = (text: string) => texts.some(now => `${now}\n\n`.startsWith(`${text}\n\n`))
    const repeated = listSent().filter(
      other =>
        other.id === id ||
        (other.pullRequest === pullRequest && !running.has(other.id) && other.texts.some(isAgain)),
    )
    if (repeated.length) {
      repeated.forEach(forget)
      const isPart = kind === 'review' && repeated.every(other => other.id !== id)
      throw new Error(
        `${isPart ? 'A part of this' : 'This'} ${kind} was already sent to ${forgeDisplayName(repo)}. If it did not appear there, press the same button again to send it a second time.`,
      )
    }
    const sent = { id, pullRequest, texts }
    setSent([...listSent(), sent])
    const run = request()
    running.set(id, run)
    try {
      const answer = await run
      forget(sent)
      // A second press on "Approve" must not approve again, even if the first one was answered.
      if (kind === 'review') setSent([...listSent(), { ...sent, texts: [] }])
      return answer
    } catch (error) {
      if (reasonOf(error) !== 'unanswered') forget(sent)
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
    post<T>({ keyOf, body, ...of }: Comment, request: () => Promise<T>): Promise<T> {
      const text = body.trim()
      return send('comment', of, [keyOf(''), text], [text], async () => {
        const answer = await request()
        const projects = listProjects(documents()).filter(({ path }) => path === of.cwd)
        for (const key of projects.map(project => keyOf(project.id))) {
          const draft = list()[key]
          if (draft?.trim() === text) update({ key, text: '', over: draft })
        }
        return answer
      })
    },
    postReview<T>(of: OfPull, submission: ReviewSubmission, request: () => Promise<T>): Promise<T> {
      const texts = [...submission.comments.map(({ body }) => body.trim()), submission.body?.trim() ?? '']
      return send('review', of, submission, texts.filter(Boolean), request)
    },
  }
}
