import { type Failure, KnownError, toFailure, UNANSWERED } from '@shared/errors.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { markGitWorktreeChanged } from './cwd-revisions.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { type HookedWork, tellCommitFirst, whileCommitting } from './slow-work.ts'
import type { RefreshAfterMutation, RepositoryReads } from './repository-reads.ts'

/** What came of a command; "unsent" when its project is gone, or another one runs. */
export type GitOutcome<T> =
  | { status: 'done'; value: T }
  | ({ status: 'failed' } & Failure)
  | { status: 'unsent' }

/** For who tells a person how their command ended. */
export interface GitActionOptions {
  /** Takes a failure, which otherwise is shown by itself. */
  onFailure?: (failure: Failure) => void
  /** Git has done it. What that changed is still to be read, for which nobody has to wait in a dialog. */
  onDone?: () => void
  /** Where it is done, if not in the project's own folder. */
  worktreePath?: string | null
}

/** For what is done to the branch that is checked out. */
export interface GitCheckoutOptions extends GitActionOptions {
  /** The one that the person was asked about; to another nothing is done. */
  branch?: string | null
}

export interface GitMutations {
  /** Sends a command for a project and reads anew what it may have changed. */
  mutateProject: <T>(
    projectId: string,
    send: (cwd: string) => Promise<T>,
    options?: GitActionOptions & {
      /** Names the project as busy, and keeps a second command out. */
      busy?: Set<string>
      /** Only names it. */
      progress?: Set<string>
      refresh?: (value: T) => RefreshAfterMutation | null
      /** Unless it is false, a command that failed may have done a part of its work. */
      changesFiles?: boolean
      silent?: boolean
      /** It runs hooks, which the person can stop. */
      hooked?: HookedWork
    },
  ) => Promise<GitOutcome<T>>
}

/** Sends a command, and says of one that was lost with the backend that it may have been done. */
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
      // Where it was done somebody waits for it.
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
      if (!path || busy?.has(projectId)) return { status: 'unsent' }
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
      const run = () => whileLoading(busy ?? progress ?? new Set(), projectId, work)
      if (!worktreePath) return await run()
      return await whileLoading(state.git.busyWorktreeKeys, linkedWorktreeKey(projectId, worktreePath), run)
    },
  }
}

export const valueOf = <T>(outcome: GitOutcome<T>): T | null =>
  outcome.status === 'done' ? outcome.value : null
export const isDone = (outcome: GitOutcome<unknown>): boolean => outcome.status === 'done'
