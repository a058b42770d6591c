import type { Backend, Handlers } from '../service.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'

type PageDraft = { path: readonly unknown[]; value: string }
const keyOf = (taskId: unknown, projectId: unknown) => JSON.stringify([taskId, projectId])

/** What people are about to say about tasks: begun on the phone, it is ended at the desk. */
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
    /** The page that sent it may hear of that much later, or never. */
    settle(taskId: string, projectId: string, body: string): void {
      const key = keyOf(taskId, projectId)
      const text = list()[key]
      if (text?.trim() === body.trim()) update({ key, text: '', over: text })
    },
  }
}
