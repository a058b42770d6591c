import type { GitOperationResult } from '@shared/contract/git.ts'
import { toKnownError } from '@shared/errors.ts'
import type { SeenFiles, SeenStaged } from '@/model/git/change-sections.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { markGitWorktreeChanged } from './cwd-revisions.ts'
import {
  type GitActionOptions,
  type GitCheckoutOptions,
  type GitMutations,
  type GitOutcome,
  isDone,
  sendToGit,
  valueOf,
} from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { forgetMergePreviews } from './linked-worktrees.ts'
import { whileCommitting } from './slow-work.ts'
import type { RepositoryReads } from './repository-reads.ts'

interface CommitOptions extends Partial<SeenFiles & SeenStaged> {
  noVerify?: boolean
  autoStageAll?: boolean
  /** The branch that was shown when the person committed. If another branch is checked out by now, the commit is refused. */
  branch?: string | null
  /** If true, the function throws on failure. Otherwise, the error is shown. */
  rethrow?: boolean
}
interface LastCommitOptions extends GitActionOptions {
  /** The commit to change. If there is a newer one, the command is refused. */
  sha?: string
}
/** With `SeenFiles` or `SeenStaged`, the commit is refused if other changes are staged by now. */
type AmendOptions = Pick<CommitOptions, 'noVerify'> & Partial<SeenFiles & SeenStaged> & LastCommitOptions

export interface GitCommits {
  commitGitChanges: (projectId: string, message: string, options?: CommitOptions) => Promise<boolean>
  commitGitChangesByCwd: (
    projectId: string,
    cwd: string,
    message: string,
    options?: CommitOptions,
  ) => Promise<boolean>
  cherryPickGitCommit: (
    projectId: string,
    sha: string,
    options?: GitCheckoutOptions,
  ) => Promise<GitOperationResult | null>
  undoLastGitCommit: (projectId: string, options?: LastCommitOptions) => Promise<boolean>
  amendLastGitCommit: (projectId: string, options?: AmendOptions) => Promise<boolean>
  amendLastGitCommitMessage: (projectId: string, message: string, options?: AmendOptions) => Promise<boolean>
  /**
   * Merges the branch `name` into a worktree, and leaves conflicts there. If `commit` is given, the worktree's changes are
   * committed first.
   */
  mergeIntoGitWorktree: (
    projectId: string,
    cwd: string,
    name: string,
    commit: (CommitOptions & { message: string }) | null,
  ) => Promise<boolean>
}

export function createGitCommits(
  context: GitStoreContext,
  reads: Pick<RepositoryReads, 'refreshGitLinkedWorktree' | 'refreshGitStatusAfterMutation'>,
  { mutateProject }: GitMutations,
): GitCommits {
  const { fail, whileLoading } = context
  const { busyWorktreeKeys, committingProjectIds, mutatingOperationProjectIds } = context.state.git
  const commit = { progress: committingProjectIds, hooked: 'commit' } as const
  const picking = { progress: mutatingOperationProjectIds, hooked: 'cherry-pick' } as const
  /** Marks the project as committing, unless the hook runs in a linked worktree. */
  const commitAt = (worktreePath?: string | null) => (worktreePath ? { hooked: commit.hooked } : commit)
  const succeeds = (outcome: GitOutcome<unknown>, rethrow = false) => {
    if (rethrow && outcome.status === 'failed') throw toKnownError(outcome)
    return isDone(outcome)
  }
  async function inWorktree(
    projectId: string,
    cwd: string,
    send: () => Promise<unknown>,
    rethrow = false,
  ): Promise<boolean> {
    const refresh = async () => {
      markGitWorktreeChanged(cwd)
      // The worktree is refreshed first, because its pane is visible.
      await reads.refreshGitLinkedWorktree(projectId, cwd)
      await reads.refreshGitStatusAfterMutation(projectId)
    }
    try {
      await whileLoading(busyWorktreeKeys, linkedWorktreeKey(projectId, cwd), () => sendToGit(context, send))
    } catch (error) {
      fail(error, { silent: rethrow })
      await refresh()
      if (rethrow) throw error
      return false
    }
    await refresh()
    return true
  }

  async function commitIn(
    projectId: string,
    cwd: string,
    message: string,
    { noVerify = false, autoStageAll = false, only, shown, staged, branch }: CommitOptions,
  ): Promise<void> {
    const request = { cwd, message, noVerify, autoStageAll, only, shown, staged, branch }
    await whileCommitting(cwd, () => invokeBackend('commit_git_changes', request))
    // The cached merge previews don't contain this commit.
    forgetMergePreviews(context.state.git, projectId, cwd)
  }

  return {
    async commitGitChanges(projectId, message, options = {}) {
      const { noVerify = false, autoStageAll = false, only, shown, staged, branch, rethrow } = options
      const request = { message, noVerify, autoStageAll, only, shown, staged, branch }
      const send = (cwd: string) => invokeBackend('commit_git_changes', { cwd, ...request })
      return succeeds(await mutateProject(projectId, send, { ...commit, silent: rethrow }), rethrow)
    },
    commitGitChangesByCwd: (projectId, cwd, message, options = {}) =>
      inWorktree(projectId, cwd, () => commitIn(projectId, cwd, message, options), options.rethrow),
    async cherryPickGitCommit(projectId, sha, { branch, ...options } = {}) {
      const send = (cwd: string) => invokeBackend('cherry_pick_git_commit', { cwd, sha, branch })
      return valueOf(await mutateProject(projectId, send, { ...picking, ...options }))
    },
    async undoLastGitCommit(projectId, { sha, ...options } = {}) {
      return isDone(
        await mutateProject(projectId, cwd => invokeBackend('undo_last_git_commit', { cwd, sha }), options),
      )
    },
    async amendLastGitCommit(projectId, { noVerify = false, sha, only, shown, staged, ...options } = {}) {
      const request = { noVerify, sha, only, shown, staged }
      const send = (cwd: string) => invokeBackend('amend_last_git_commit', { cwd, ...request })
      return isDone(await mutateProject(projectId, send, { ...commitAt(options.worktreePath), ...options }))
    },
    async amendLastGitCommitMessage(projectId, message, given = {}) {
      const { noVerify = false, sha, only, shown, staged, ...options } = given
      const request = { message, noVerify, sha, only, shown, staged }
      const send = (cwd: string) => invokeBackend('amend_last_git_commit_message', { cwd, ...request })
      return isDone(await mutateProject(projectId, send, { ...commitAt(options.worktreePath), ...options }))
    },
    mergeIntoGitWorktree: (projectId, cwd, name, first) =>
      inWorktree(projectId, cwd, async () => {
        if (first) await commitIn(projectId, cwd, first.message, first)
        await whileCommitting(
          cwd,
          // Both sides have conflicting commits, so this is never a fast-forward. Without `noFf`, the setting `merge.ff=only` refuses.
          () => invokeBackend('merge_git_branch', { cwd, name, noFf: true }),
          'merge',
        )
      }),
  }
}
