import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'

/**
 * Drafts of commit messages, shared by all windows and phones, so that a message begun on the phone can be finished at the desk.
 */
export function createCommitMessageDrafts(backend: Pick<Backend, 'database' | 'emit'>) {
  const { list, update } = createSharedTexts(backend, ['git', 'commit-message-drafts'], {
    fromPages: ({ gitCommitMessageDrafts }) => gitCommitMessageDrafts as Record<string, string>,
    tell: change => backend.emit('git:commit-message-draft', change),
  })
  return {
    handlers: {
      list_git_commit_message_drafts: list,
      update_git_commit_message_draft: update,
    } satisfies Handlers,
    /**
     * Clears the draft of a message that was committed. The page that asked for the commit can't do it, as it may be closed by
     * then.
     */
    settle: (cwd: string, message: string): void => {
      const keys = listProjects(backend.database.documents).flatMap(({ id, path }) =>
        path === cwd ? [id, `${id}:${cwd}`] : `${id}:${cwd}`,
      )
      for (const [key, text] of Object.entries(list()))
        if (keys.includes(key) && text.trim() === message.trim()) update({ key, text: '', over: text })
    },
  }
}
