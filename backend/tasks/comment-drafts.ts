import type { Backend, Handlers } from '../service.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'

type PageDraft = { path: readonly unknown[]; value: string }
const keyOf = (taskId: unknown, projectId: unknown) => JSON.stringify([taskId, projectId])

/** Drafts of comments on tasks, shared by all windows and phones, so that one begun on the phone can be finished at the desk. */
export function createCommentDrafts(backend: Pick<Backend, 'database' | 'emit'>) {
  const { list, update } = createSharedTexts(backend, ['tasks', 'comment-drafts'], {
    fromPages: ({ paneDrafts }) =>
      Object.fromEntries(
        ((paneDrafts ?? []) as PageDraft[])
          .filter(({ path: [kind, , , ...field] }) => kind === 'task' && field.join() === 'new-comment,body')
          .map(({ path: [, taskId, projectId], value }) => [keyOf(taskId, projectId), value]),
      ),
    tell: change => backend.emit('task:comment-draft', change),
  })
  return {
    handlers: { list_task_comment_drafts: list, update_task_comment_draft: update } satisfies Handlers,
    /** Clears the draft of a comment that was sent. The page that sent it may be offline before it can do so. */
    settle(taskId: string, projectId: string, body: string): void {
      const key = keyOf(taskId, projectId)
      const text = list()[key]
      if (text?.trim() === body.trim()) update({ key, text: '', over: text })
    },
  }
}
