import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { findRepositoryFolder } from './branch-of-folder.ts'
import { createSharedTexts } from '../workspace/shared-texts.ts'

/** Tells where `keepRefused` has put a message. */
export const KEPT_MESSAGE = 'The changes and the message wait in the commit pane, where you can correct them.'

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
    /**
     * Puts a message that a hook has refused into the empty field of the commit pane, where the person can correct it. An
     * automation or an agent may have written it.
     */
    keepRefused: (cwd: string, message: string): void => {
      const repository = findRepositoryFolder(cwd)
      for (const { id, path } of listProjects(backend.database.documents))
        if (path === cwd) update({ key: id, text: message, over: '' })
        else if (findRepositoryFolder(path) === repository)
          update({ key: `${id}:${cwd}`, text: message, over: '' })
    },
  }
}
