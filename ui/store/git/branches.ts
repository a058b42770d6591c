/*
 * Sends the branch commands to the backend and keeps the state of the dialog that asks for a
 * branch name. Every command goes through `mutateProject`, and the option objects built first in
 * the factory tell it which busy flag to use, whether files change and what to refresh from the
 * reply. Its outcome is then reduced to a boolean with `isDone` or to the backend's reply with
 * `valueOf`. The dialog's fields sit in `git.branchNameDialog`, and submitting them ends in the
 * same rename and create functions that callers can use directly.
 */
import type { GitBranch, GitOperationResult, GitRepoSnapshot } from '@shared/contract/git.ts'
import { defaultBranchNameDialog } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import {
  type GitActionOptions,
  type GitCheckoutOptions,
  type GitMutations,
  isDone,
  valueOf,
} from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { gitRecentCommitLimit } from './repository-reads.ts'

export interface GitBranchOperations {
  renameGitBranch: (
    projectId: string,
    oldName: string,
    newName: string,
    options?: GitActionOptions,
  ) => Promise<boolean>
  /**
   * Deletes a local branch. The status is "notMerged" if that would lose commits. With `sha`, it is deleted anyway if it still
   * ends at that commit.
   */
  deleteGitBranch: (
    projectId: string,
    name: string,
    options?: GitActionOptions & {
      /** The branch's last commit when the person agreed to lose its commits. */
      sha?: string
    },
  ) => Promise<{ status: 'deleted' | 'notMerged'; message: string; sha?: string } | null>
  deleteGitRemoteBranch: (
    projectId: string,
    remote: string,
    name: string,
    options?: GitActionOptions & {
      /** The last commit that the person saw on the remote branch. If there are newer ones, the branch isn't deleted. */
      sha?: string
    },
  ) => Promise<boolean>
  publishGitBranch: (projectId: string, name: string, options?: GitActionOptions) => Promise<boolean>
  mergeGitBranch: (
    projectId: string,
    name: string,
    options?: GitCheckoutOptions & { noFf?: boolean },
  ) => Promise<GitOperationResult | null>
  rebaseGitBranch: (
    projectId: string,
    onto: string,
    options?: GitCheckoutOptions,
  ) => Promise<GitOperationResult | null>
  createGitBranchAt: (
    projectId: string,
    name: string,
    startPoint: string | null,
    options?: GitActionOptions & { checkout?: boolean },
  ) => Promise<boolean>
  openGitBranchCreateDialog: (projectId: string, startPoint: string | null) => void
  openGitBranchRenameDialog: (projectId: string, branch: Pick<GitBranch, 'shortName'>) => void
  closeGitBranchNameDialog: () => void
  /**
   * Resolves with false, without sending a command, if the trimmed name is empty or the dialog has
   * no project.
   */
  submitGitBranchNameDialog: (name: string, options?: GitActionOptions) => Promise<boolean>
  checkoutGitBranch: (
    projectId: string,
    branch: Pick<GitBranch, 'name'> & { kind: string },
    options?: GitActionOptions,
  ) => Promise<boolean>
}

export function createGitBranchOperations(
  context: GitStoreContext,
  { mutateProject }: GitMutations,
): GitBranchOperations {
  const busy = { progress: context.state.git.mutatingBranchProjectIds }
  /** Options of commands that change no files in the working tree. */
  const onlyNames = { changesFiles: false }
  // For commands whose reply is itself the repository snapshot. `withResult` below is for merge
  // and rebase, whose reply contains the snapshot as a field.
  const withSnapshot = {
    ...busy,
    refresh: (repoSnapshot: GitOperationResult['repoSnapshot']) => ({ repoSnapshot, withWorktree: true }),
  }
  const withResult = {
    ...busy,
    refresh: ({ repoSnapshot }: GitOperationResult) => ({ repoSnapshot, withWorktree: true }),
  }
  const { git } = context.state
  /** Options of commands that contact a remote. They have their own busy flag, because they may take long or never end. */
  const atRemote = { ...onlyNames, progress: git.loadingRemoteProjectIds }
  const renameGitBranch: GitBranchOperations['renameGitBranch'] = async (
    projectId,
    oldName,
    newName,
    options,
  ) => {
    const send = (cwd: string) => invokeBackend('rename_git_branch', { cwd, oldName, newName })
    // Later spreads win, so the caller's options can override the presets here.
    return isDone(await mutateProject(projectId, send, { ...withSnapshot, ...onlyNames, ...options }))
  }
  const createGitBranchAt: GitBranchOperations['createGitBranchAt'] = async (
    projectId,
    name,
    startPoint,
    { checkout = false, ...options } = {},
  ) => {
    const request = { name, startPoint, checkout, limit: gitRecentCommitLimit(context) }
    const send = (cwd: string) => invokeBackend('create_git_branch', { cwd, ...request })
    const hooked = checkout ? 'checkout' : undefined
    // Without a checkout no files change, so the dialog needn't wait for the working tree to be read.
    const refresh = (repoSnapshot: GitRepoSnapshot | null) => ({ repoSnapshot, withWorktree: checkout })
    return isDone(await mutateProject(projectId, send, { ...busy, hooked, refresh, ...options }))
  }
  const closeGitBranchNameDialog = () => void (git.branchNameDialog = defaultBranchNameDialog())
  // Each opening creates a new object instead of changing the old one. `submitGitBranchNameDialog`
  // relies on this to tell its own dialog from one opened later.
  const openNameDialog = (fields: Partial<typeof git.branchNameDialog>) =>
    void (git.branchNameDialog = { ...defaultBranchNameDialog(), open: true, ...fields })

  return {
    renameGitBranch,
    openGitBranchCreateDialog: (projectId, startPoint) =>
      openNameDialog({ projectId, mode: 'create', startPoint }),
    // The current name is stored as `initialName`, which submitting passes on as the old name of
    // the branch.
    openGitBranchRenameDialog: (projectId, { shortName }) =>
      openNameDialog({ projectId, mode: 'rename', initialName: shortName }),
    closeGitBranchNameDialog,
    async submitGitBranchNameDialog(given, options) {
      // Kept from before the command starts, because the dialog may be closed or replaced while
      // the command runs.
      const dialog = git.branchNameDialog
      const { projectId, mode, initialName, startPoint } = dialog
      const name = given.trim()
      if (!projectId || !name) return false
      function onDone(): void {
        // If the person has opened another dialog meanwhile, `git.branchNameDialog` is a different
        // object, and that dialog stays open.
        if (git.branchNameDialog === dialog) closeGitBranchNameDialog()
        options?.onDone?.()
      }
      // `onDone` comes after the spread, so it replaces the caller's callback, which it then calls
      // itself. Any mode other than "rename" creates a branch.
      return await (mode === 'rename'
        ? renameGitBranch(projectId, initialName, name, { ...options, onDone })
        : createGitBranchAt(projectId, name, startPoint, { ...options, onDone }))
    },
    async deleteGitBranch(projectId, name, { sha, onFailure } = {}) {
      // Only a given `sha` turns on `force`. A first call without it sends `force: false` and may
      // come back as "notMerged"; once the person agrees, a second call with the commit sends
      // `force: true` together with that commit.
      const request = { name, force: !!sha, sha }
      return valueOf(
        await mutateProject(projectId, cwd => invokeBackend('delete_git_branch', { cwd, ...request }), {
          ...busy,
          ...onlyNames,
          onFailure,
          // With "notMerged" the branch still exists, so there is nothing to refresh.
          refresh: ({ status }) => (status === 'deleted' ? { withWorktree: true } : null),
        }),
      )
    },
    async deleteGitRemoteBranch(projectId, remote, name, { sha, ...options } = {}) {
      const send = (cwd: string) => invokeBackend('delete_git_remote_branch', { cwd, remote, name, sha })
      return isDone(await mutateProject(projectId, send, { ...atRemote, ...options }))
    },
    async publishGitBranch(projectId, name, options) {
      const send = (cwd: string) => invokeBackend('publish_git_branch', { cwd, name })
      // `atRemote` must come after `withSnapshot`, because both set `progress`. In the reverse
      // order, a slow push would mark the project as busy with a local branch change.
      return isDone(await mutateProject(projectId, send, { ...withSnapshot, ...atRemote, ...options }))
    },
    async mergeGitBranch(projectId, name, { noFf = false, branch, onFailure } = {}) {
      const send = (cwd: string) => invokeBackend('merge_git_branch', { cwd, name, noFf, branch })
      // Resolves with the whole result instead of a boolean, so that the caller can look at how
      // the merge ended.
      return valueOf(await mutateProject(projectId, send, { ...withResult, hooked: 'merge', onFailure }))
    },
    async rebaseGitBranch(projectId, onto, { branch, ...options } = {}) {
      const send = (cwd: string) => invokeBackend('rebase_git_branch', { cwd, onto, branch })
      // `branch` is taken out of the options because it belongs to the backend request. The rest
      // goes to `mutateProject`.
      return valueOf(await mutateProject(projectId, send, { ...withResult, hooked: 'rebase', ...options }))
    },
    createGitBranchAt,
    async checkoutGitBranch(projectId, { name, kind }, options) {
      const request = { name, kind, limit: gitRecentCommitLimit(context) }
      const send = (cwd: string) => invokeBackend('checkout_git_reference', { cwd, ...request })
      // A checkout can change files in the working tree, so `onlyNames` is left out here, unlike
      // for a rename.
      return isDone(await mutateProject(projectId, send, { ...withSnapshot, hooked: 'checkout', ...options }))
    },
  }
}
