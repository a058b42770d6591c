import { type Failure, KnownError, toFailure, UNANSWERED } from '@shared/errors.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { markGitWorktreeChanged } from './cwd-revisions.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { type HookedWork, tellCommitFirst, whileCommitting } from './slow-work.ts'
import type { RefreshAfterMutation, RepositoryReads } from './repository-reads.ts'

/** Result of a git command. It is "unsent" if the project is gone or another command is running. */
export type GitOutcome<T> =
  | { status: 'done'; value: T }
  | ({ status: 'failed' } & Failure)
  | { status: 'unsent' }

export interface GitActionOptions {
  /** Receives the failure. Without this function, a toast shows it. */
  onFailure?: (failure: Failure) => void
  /** Called when git is done, but before the data is refreshed. A dialog can then close sooner. */
  onDone?: () => void
  worktreePath?: string | null
}

export interface GitCheckoutOptions extends GitActionOptions {
  /** The branch that the person saw. If another one is checked out by now, the command is refused. */
  branch?: string | null
}

export interface GitMutations {
  mutateProject: <T>(
    projectId: string,
    send: (cwd: string) => Promise<T>,
    options?: GitActionOptions & {
      /** Contains the projects or worktrees with a running command. A second command for the same one is refused. */
      busy?: Set<string>
      /** Contains the projects with a running command, but allows further ones. */
      progress?: Set<string>
      refresh?: (value: T) => RefreshAfterMutation | null
      /** Whether the command changes files. If it fails, a part may have been done, so the list of changes is loaded again. */
      changesFiles?: boolean
      silent?: boolean
      /** Set if the command runs git hooks. The person can then stop it. */
      hooked?: HookedWork
    },
  ) => Promise<GitOutcome<T>>
}

/**
 * Sends a git command to the backend. If the backend ends before it answers, the error says that the command may have been
 * carried out.
 */
export async function sendToGit<T>(
  { state }: Pick<GitStoreContext, 'state'>,
  send: () => Promise<T>,
): Promise<T> {
  const isSent = state.backendHealth.status === 'ready'
  try {
    return await send()
  } catch (error) {
    if (isSent && (error as Error).name === 'BackendUnavailableError')
      throw new KnownError(UNANSWERED, 'unanswered', { cause: error })
    throw error
  }
}

export function createGitMutations(
  context: GitStoreContext,
  reads: Pick<RepositoryReads, 'refreshGitLinkedWorktree' | 'refreshGitStatusAfterMutation'>,
): GitMutations {
  const { fail, state, store, whileLoading } = context
  async function refreshAfter(
    projectId: string,
    worktreePath: string | null | undefined,
    wanted: RefreshAfterMutation,
  ): Promise<void> {
    if (worktreePath) {
      markGitWorktreeChanged(worktreePath)
      // The worktree is refreshed first, because its pane is visible.
      await reads.refreshGitLinkedWorktree(projectId, worktreePath)
    }
    await reads.refreshGitStatusAfterMutation(projectId, worktreePath ? { silent: wanted.silent } : wanted)
  }
  return {
    async mutateProject(projectId, send, options = {}) {
      const { busy, progress, refresh = () => ({ withWorktree: true }), onFailure } = options
      const { changesFiles = true, hooked, silent, worktreePath } = options
      const own = store.getProjectById(projectId)?.path
      const path = own && (worktreePath ?? own)
      const key = worktreePath ? linkedWorktreeKey(projectId, worktreePath) : projectId
      if (!path || busy?.has(key)) return { status: 'unsent' }
      if (changesFiles) tellCommitFirst(path)
      const work = async (): Promise<GitOutcome<Awaited<ReturnType<typeof send>>>> => {
        try {
          return await sendToGit(context, async () => {
            const value = await (hooked ? whileCommitting(path, () => send(path), hooked) : send(path))
            options.onDone?.()
            const wanted = refresh(value)
            if (wanted) await refreshAfter(projectId, worktreePath, { ...wanted, silent })
            return { status: 'done', value }
          })
        } catch (error) {
          const failure = toFailure(error)
          fail(error, { silent: silent || !!onFailure })
          onFailure?.(failure)
          if (changesFiles) await refreshAfter(projectId, worktreePath, { withWorktree: true, silent })
          return { status: 'failed', ...failure }
        }
      }
      const run = () =>
        busy ? whileLoading(busy, key, work) : whileLoading(progress ?? new Set(), projectId, work)
      return await (worktreePath && changesFiles ? whileLoading(state.git.busyWorktreeKeys, key, run) : run())
    },
  }
}

export const valueOf = <T>(outcome: GitOutcome<T>): T | null =>
  outcome.status === 'done' ? outcome.value : null
export const isDone = (outcome: GitOutcome<unknown>): boolean => outcome.status === 'done'
