/*
 * Runs the git commands that step through or undo history: continue, skip or abort an operation,
 * revert, reset and check out a commit. The first three work on any folder, mark it as busy and
 * refresh it themselves, because it may be a linked worktree. The others act on a project and
 * leave sending to `mutateProject`, whose outcome they reduce to a value or a boolean. A reset
 * that succeeds also shows a toast that can undo it.
 */
import type { GitOperation, GitOperationResult, GitReset } from '@shared/contract/git.ts'
import { toFailure } from '@shared/errors.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import { markGitWorktreeChanged } from './cwd-revisions.ts'
import {
  type GitActionOptions,
  type GitCheckoutOptions,
  type GitMutations,
  isDone,
  valueOf,
} from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { forgetMergePreviews } from './linked-worktrees.ts'
import type { RepositoryReads } from './repository-reads.ts'
import { whileCommitting } from './slow-work.ts'

/**
 * Resolves to null if the command failed. The error has been reported by then, so callers needn't
 * catch it.
 */
type Control = (
  projectId: string,
  cwd: string,
  options?: GitActionOptions & {
    /** The merge, rebase or similar operation that the person saw when asked. */
    asked?: GitOperation | null
  },
) => Promise<GitOperationResult | null>

export interface GitOperationControls {
  continueGitOperation: Control
  skipGitOperation: Control
  abortGitOperation: Control
  revertGitCommit: (
    projectId: string,
    sha: string,
    options?: GitCheckoutOptions,
  ) => Promise<GitOperationResult | null>
  resetGitBranch: (
    projectId: string,
    sha: string,
    mode: GitReset['mode'],
    options?: GitCheckoutOptions & {
      stashFirst?: boolean
      /** The commit's short hash, for the toast. */
      shortSha?: string | null
      /** The last commit that the person saw. If there is a newer one, the reset is refused. */
      head?: string | null
    },
  ) => Promise<boolean>
  checkoutGitCommit: (projectId: string, sha: string, options?: GitActionOptions) => Promise<boolean>
}

/**
 * A stash is mentioned only after a hard reset that returned a `stashId`; the other modes ignore
 * that field.
 */
function describeReset({ mode, stashId }: GitReset): string {
  if (mode !== 'hard')
    return `The branch moved; the commit contents are ${mode === 'soft' ? 'staged' : 'left unstaged'}.`
  return `The branch and its files moved.${stashId ? ' What was uncommitted is in the latest stash.' : ''}`
}

export function createGitOperationControls(
  context: GitStoreContext,
  reads: Pick<
    RepositoryReads,
    'refreshGitLinkedWorktree' | 'refreshGitLinkedWorktrees' | 'refreshGitStatusAfterMutation'
  >,
  { mutateProject }: GitMutations,
): GitOperationControls {
  const { state, store, fail, whileLoading } = context
  const { git } = state
  const showUndoToast = createUndoToastManager(state, useToastQueue)

  // This is the same set that `control` marks for a folder that isn't a linked worktree. Here only
  // the revert passes it on.
  const inProgress = { progress: git.mutatingOperationProjectIds }
  /** Whether the folder is a linked worktree. Otherwise it is the repository's top folder, which may be above the project's. */
  const isWorktree = (projectId: string, cwd: string) =>
    store.getProjectById(projectId)?.path !== cwd &&
    git.linkedWorktrees[projectId]?.some(({ path }) => path === cwd) === true
  // The project's own folder needs one refresh that includes the worktree. A linked worktree has
  // its own snapshot and an entry in the project's list, so both are read again after the
  // project's status.
  async function refreshFolder(projectId: string, cwd: string): Promise<void> {
    if (!isWorktree(projectId, cwd)) {
      await reads.refreshGitStatusAfterMutation(projectId, { withWorktree: true })
      return
    }
    markGitWorktreeChanged(cwd)
    // The cached merge preview was read while files had conflict markers.
    forgetMergePreviews(git, projectId, cwd)
    await reads.refreshGitStatusAfterMutation(projectId)
    await reads.refreshGitLinkedWorktree(projectId, cwd)
    await reads.refreshGitLinkedWorktrees(projectId)
  }
  const control =
    (command: 'continue_git_operation' | 'skip_git_operation' | 'abort_git_operation'): Control =>
    async (projectId, cwd, { asked, onFailure } = {}) => {
      // Each worktree is marked as busy separately. A slow hook in one then doesn't block the others.
      const place = isWorktree(projectId, cwd)
        ? ([git.busyWorktreeKeys, linkedWorktreeKey(projectId, cwd)] as const)
        : ([git.mutatingOperationProjectIds, projectId] as const)
      // The refresh is inside the callback too, so the folder stays marked as busy until the new
      // state has been read.
      return await whileLoading(...place, async () => {
        // Only the kind and step are sent. If `asked` is null or left out, the request names no
        // expected operation.
        const request = { cwd, ...(asked && { asked: { kind: asked.kind, step: asked.step } }) }
        const send = () => invokeBackend(command, request)
        // The error is turned into null here and doesn't leave the callback, so the refresh below
        // also runs after a failure. A rebase that stops at another conflict, for example, has
        // still changed the folder.
        const result = await whileCommitting(cwd, send, 'operation').catch((error: unknown) => {
          // A caller that passes `onFailure` gets the failure itself, so it is reported silently
          // here.
          fail(error, { silent: !!onFailure })
          onFailure?.(toFailure(error))
          return null
        })
        await refreshFolder(projectId, cwd)
        return result
      })
    }

  return {
    continueGitOperation: control('continue_git_operation'),
    skipGitOperation: control('skip_git_operation'),
    abortGitOperation: control('abort_git_operation'),
    async revertGitCommit(projectId, sha, { branch, ...options } = {}) {
      const send = (cwd: string) => invokeBackend('revert_git_commit', { cwd, sha, branch })
      // The caller's options are spread last and so override the defaults before them. `branch`
      // was taken out above because it belongs in the request.
      return valueOf(await mutateProject(projectId, send, { ...inProgress, hooked: 'revert', ...options }))
    },
    async resetGitBranch(projectId, sha, mode, given = {}) {
      const { branch, head, shortSha, stashFirst = false, ...options } = given
      const request = { sha, mode, stashFirst, branch, head }
      const send = (cwd: string) => invokeBackend('reset_git_branch', { cwd, ...request })
      const reset = valueOf(await mutateProject(projectId, send, options))
      // Nothing was reset, so there is no toast to show and nothing to undo.
      if (!reset) return false
      // The commits that the branch has left are in no list any more, so the toast stays.
      showUndoToast({
        title: `Reset to ${shortSha ?? sha.slice(0, 7)}`,
        description: describeReset(reset),
        isLasting: true,
        // True once the branch is known to be at neither end of the reset. After a reset from a1
        // to b2, a head of b2 or a1 gives false and a new commit c3 gives true. Without a snapshot
        // it is false.
        isBack() {
          const now = git.repoSnapshots[projectId]?.summary.headSha
          return now !== undefined && now !== reset.to && now !== reset.from
        },
        async undo() {
          const undo = (cwd: string) => invokeBackend('undo_git_reset', { cwd, branch, reset })
          // `reset` goes back to the backend whole, as it was returned. The empty `onFailure`
          // leaves the failure to the throw below, which rejects the undo with its message.
          const outcome = await mutateProject(projectId, undo, { onFailure: () => {} })
          if (outcome.status === 'failed') throw new Error(outcome.message)
        },
      })
      return true
    },
    // Unlike revert and reset, this sends no expected branch with the request.
    async checkoutGitCommit(projectId, sha, options) {
      return isDone(
        await mutateProject(projectId, cwd => invokeBackend('checkout_git_commit', { cwd, sha }), {
          hooked: 'checkout',
          ...options,
        }),
      )
    },
  }
}
