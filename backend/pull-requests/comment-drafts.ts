import { reasonOf } from '@shared/errors.ts'
import { listUnsentComments } from '@shared/pull-requests/unsent-comments.ts'
import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'

/**
 * Place of the comments that were sent without an answer, so the forge may have them. They are stored, because the backend itself
 * may end before the answer comes.
 */
const UNANSWERED = ['pull-requests', 'unanswered-comments'] as const
const MOST_UNANSWERED = 100

/** A comment, with the key of its draft in a project. */
interface Comment {
  cwd: string
  keyOf: (projectId: string) => string
  body: string
}
const idOf = ({ cwd, keyOf, body }: Comment) => JSON.stringify([keyOf(cwd), body])

/**
 * Drafts of comments on pull requests, shared by all windows and phones, so that a comment begun on the phone can be finished at
 * the desk.
 */
export function createCommentDrafts(backend: Pick<Backend, 'database' | 'emit'>) {
  const { list, update } = createSharedTexts(backend, ['pull-requests', 'comment-drafts'], {
    fromPages: ({ paneDrafts }) => listUnsentComments((paneDrafts ?? []) as never[]),
    tell: change => backend.emit('git:pull-request-comment-draft', change),
  })

  const listUnanswered = () => backend.database.documents.get<string[]>(...UNANSWERED) ?? []
  function setUnanswered(id: string, isUnanswered: boolean): void {
    const others = listUnanswered().filter(other => other !== id)
    const now = isUnanswered ? [...others, id].slice(-MOST_UNANSWERED) : others
    backend.database.documents.put(...UNANSWERED, now)
  }
  /** Refuses a comment that the forge may have already, but only once. Sending it again is the person's decision. */
  function askBeforeRepeating(comment: Comment, name = 'This comment'): void {
    const id = idOf(comment)
    if (!listUnanswered().includes(id)) return
    setUnanswered(id, false)
    throw new Error(
      `${name} was already sent, but no answer came. If it did not appear, press the same button again to send it a second time.`,
    )
  }

  async function send<T>(comment: Comment, request: () => Promise<T>): Promise<T> {
    const id = idOf(comment)
    askBeforeRepeating(comment)
    setUnanswered(id, true)
    const answer = await request().catch((error: unknown) => {
      if (reasonOf(error) !== 'unanswered') setUnanswered(id, false)
      throw error
    })
    setUnanswered(id, false)
    const projects = listProjects(backend.database.documents).filter(({ path }) => path === comment.cwd)
    for (const key of projects.map(project => comment.keyOf(project.id))) {
      const text = list()[key]
      if (text?.trim() === comment.body.trim()) update({ key, text: '', over: text })
    }
    return answer
  }
  const sending = new Map<string, Promise<unknown>>()
  return {
    handlers: {
      list_pull_request_comment_drafts: list,
      update_pull_request_comment_draft: update,
    } satisfies Handlers,
    askBeforeRepeating,
    /**
     * Posts a comment and clears its draft. If the page is reloaded before the forge answers, it still shows the draft. A second
     * call with the same text then gets the first one's answer, so that the comment isn't posted twice.
     */
    post<T>(comment: Comment, request: () => Promise<T>): Promise<T> {
      const id = idOf(comment)
      const running = sending.get(id) as Promise<T> | undefined
      if (running) return running
      const run = send(comment, request).finally(() => sending.delete(id))
      sending.set(id, run)
      return run
    },
  }
}
