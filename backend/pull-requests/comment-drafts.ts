import { listUnsentComments } from '@shared/pull-requests/unsent-comments.ts'
import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'

/**
 * Drafts of comments on pull requests, shared by all windows and phones, so that a comment begun on the phone can be finished at
 * the desk.
 */
export function createCommentDrafts(backend: Pick<Backend, 'database' | 'emit'>) {
  const { list, update } = createSharedTexts(backend, ['pull-requests', 'comment-drafts'], {
    fromPages: ({ paneDrafts }) => listUnsentComments((paneDrafts ?? []) as never[]),
    tell: change => backend.emit('git:pull-request-comment-draft', change),
  })
  const posting = new Map<string, Promise<unknown>>()
  return {
    handlers: {
      list_pull_request_comment_drafts: list,
      update_pull_request_comment_draft: update,
    } satisfies Handlers,
    /**
     * Posts a comment and clears its draft. If the page is reloaded before the forge answers, it still shows the draft. A second
     * call with the same text then gets the first one's answer, so that the comment isn't posted twice.
     */
    post<T>(
      { cwd }: { cwd: string },
      keyOf: (projectId: string) => string,
      body: string,
      send: () => Promise<T>,
    ): Promise<T> {
      const id = JSON.stringify([keyOf(cwd), body])
      const running = posting.get(id) as Promise<T> | undefined
      if (running) return running
      const run = send()
        .then(answer => {
          const projects = listProjects(backend.database.documents).filter(({ path }) => path === cwd)
          for (const key of projects.map(project => keyOf(project.id))) {
            const text = list()[key]
            if (text?.trim() === body.trim()) update({ key, text: '', over: text })
          }
          return answer
        })
        .finally(() => posting.delete(id))
      posting.set(id, run)
      return run
    },
  }
}
