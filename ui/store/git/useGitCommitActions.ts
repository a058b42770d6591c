import { pluralizeCount } from '@shared/count-text.ts'
import type { GitLogCommit, GitOperation, GitOperationResult } from '@shared/contract/git.ts'
import { describeGitOperation } from '@/model/git/operation-texts.ts'
import { askConfirmation, type ConfirmationOptions } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'
import { describeAgentAtWork, describeCommitsLeft, foreseeChange, mayMoveCheckout } from './agent-at-work.ts'
import { CONFLICTS_HINT, useGitOutcomeToasts } from './git-action-outcome.ts'
import type { GitActionOptions } from './git-mutations.ts'
import { readMainRemote } from './main-remote.ts'

type NamedCommit = Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject'>
type ControlOperation = (projectId: string, cwd: string) => Promise<boolean>
type ChangeTag = (projectId: string, name: string) => Promise<boolean>

/** Commands for commits, tags and operations in progress. Each reports its result. */
export interface GitCommitActions {
  /** True if the operation continued without conflicts. */
  continueOperation: ControlOperation
  skipOperation: ControlOperation
  /** Asks first. */
  abortOperation: ControlOperation
  revertCommit: (projectId: string, commit: NamedCommit) => Promise<boolean>
  /** A hard reset only opens its dialog, which offers to stash uncommitted changes. */
  resetToCommit: (
    projectId: string,
    commit: NamedCommit,
    mode: 'soft' | 'mixed' | 'hard',
    branch?: string | null,
  ) => Promise<boolean>
  /** `label` is shown in place of the short hash. */
  checkoutCommit: (
    projectId: string,
    commit: Pick<NamedCommit, 'sha' | 'shortSha'>,
    options?: { label?: string },
  ) => Promise<boolean>
  createTagFromDialog: (input: { name: string; message?: string; push: boolean }) => Promise<boolean>
  pushTag: ChangeTag
  deleteTag: ChangeTag
  deleteRemoteTag: ChangeTag
}

export function useGitCommitActions(): GitCommitActions {
  const store = useVelmora()
  const { tell, tellConflicts, attempt } = useGitOutcomeToasts()
  const ask = async (question: ConfirmationOptions) =>
    (await askConfirmation({ confirmColor: 'error', ...question })) === true

  const branchOf = (projectId: string) => store.getGitRepoSnapshot(projectId)?.summary.branch
  const summaryIn = (projectId: string, cwd: string) =>
    (store.getGitLinkedWorktreeSnapshot(projectId, cwd) ?? store.getGitRepoSnapshot(projectId))?.summary
  const operationIn = (...place: Parameters<typeof summaryIn>) => summaryIn(...place)?.operation

  async function control(
    verb: 'continue' | 'skip' | 'abort',
    run: typeof store.continueGitOperation,
    place: [projectId: string, cwd: string],
    asked?: GitOperation | null,
  ): Promise<boolean> {
    const before = operationIn(...place)
    const send = (options: GitActionOptions) => run(...place, { asked, ...options })
    const result: GitOperationResult | null = await attempt(send, {
      title: `Could not ${verb} the operation`,
      fallback: 'Git refused the command.',
      turnIn: place[1],
    })
    if (!result) return false
    const { status, operation, stashed } = result
    const where = stashed?.length === 1 ? stashed[0] : pluralizeCount(stashed?.length ?? 0, 'file')
    const kept = stashed?.length && `What was written in ${where} since is in the latest stash.`
    if (status === 'conflicts' && operation) {
      const title = `${describeGitOperation(operation)} — conflicts remain`
      const { length } = operation.conflictedPaths
      const open = `${length} file(s) still need resolving.`
      tell('warning', 'git-merge', title, [open, kept].filter(Boolean).join(' '))
      return false
    }
    // The operation has ended, so its step number is left out.
    const which = before && describeGitOperation(verb === 'abort' ? before : { ...before, step: undefined })
    // If a sync started the operation, its push is still missing.
    const left = verb === 'continue' && summaryIn(...place)?.upstream && 'Not pushed yet.'
    const title = verb === 'abort' ? 'Operation aborted' : 'Operation finished'
    tell('success', 'git-merge', title, [which, left, kept].filter(Boolean).join(' · '))
    return true
  }
  return {
    continueOperation: (...place) => control('continue', store.continueGitOperation, place),
    async skipOperation(projectId, cwd) {
      const operation = operationIn(projectId, cwd)
      // Only a rebase removes the skipped commit from the branch.
      if (operation?.kind === 'rebase') {
        const from = operation.headName ?? 'the branch'
        const isSure = await ask({
          title: 'Skip this commit?',
          description: `${describeGitOperation(operation)}: your commit and what it changes will be gone from ${from}.`,
          confirmLabel: 'Skip commit',
        })
        if (!isSure) return false
      }
      return control('skip', store.skipGitOperation, [projectId, cwd], operation)
    },
    async abortOperation(projectId, cwd) {
      const worktree = store.getGitLinkedWorktreeSnapshot(projectId, cwd)
      const operation = operationIn(projectId, cwd)
      const name = operation ? describeGitOperation(operation) : 'The operation'
      const what = `${name} will be undone and the repository restored to where it started.`
      // Uncommitted changes were committed before the merge began.
      const kept = worktree && operation?.kind === 'merge' && 'Commits from before the merge stay.'
      const atWork = describeAgentAtWork(projectId, 'with the restored files', worktree && cwd)
      const isSure = await ask({
        title: 'Abort operation?',
        description: [what, kept, atWork].filter(Boolean).join(' '),
        confirmLabel: 'Abort',
      })
      return isSure && (await control('abort', store.abortGitOperation, [projectId, cwd], operation))
    },
    async revertCommit(projectId, { sha, shortSha, subject }) {
      const branch = branchOf(projectId)
      const atWork = describeAgentAtWork(projectId, 'with the reverted files')
      const what = `A new commit undoing "${subject}" (${shortSha}) will be created.`
      const isSure = await ask({
        title: 'Revert commit?',
        description: [what, atWork].filter(Boolean).join(' '),
        confirmLabel: 'Revert',
      })
      if (!isSure) return false
      const result = await attempt(options => store.revertGitCommit(projectId, sha, { branch, ...options }), {
        title: 'Revert failed',
        fallback: 'The commit could not be reverted.',
        ref: sha,
        projectId,
      })
      if (!result) return false
      if (result.status === 'conflicts') {
        tellConflicts(projectId, 'Revert', result.operation, CONFLICTS_HINT)
        return false
      }
      tell('success', 'undo-2', 'Reverted commit', `${shortSha} was reverted.`)
      return true
    },
    async resetToCommit(projectId, commit, mode, branch = branchOf(projectId)) {
      if (mode === 'hard') {
        store.openGitResetConfirm(projectId, commit)
        return false
      }
      const { sha, shortSha } = commit
      const reset = (options: GitActionOptions) =>
        store.resetGitBranch(projectId, sha, mode, { branch, ...options })
      const isDone = await attempt(reset, {
        title: 'Reset failed',
        fallback: 'The branch could not be reset.',
        ref: `${mode} ${sha}`,
        projectId,
      })
      const left = mode === 'soft' ? 'staged' : 'left unstaged'
      if (isDone)
        tell(
          'success',
          'undo-2',
          `Reset to ${shortSha}`,
          `The branch moved; the commit contents are ${left}.`,
        )
      return isDone
    },
    async checkoutCommit(projectId, { sha, shortSha }, { label = shortSha } = {}) {
      const left = await describeCommitsLeft(projectId)
      const detached = 'The repository will not be on a branch until you check one out again.'
      const isSure = await mayMoveCheckout(projectId, {
        title: `Detach HEAD at ${label}?`,
        reason: [left, detached].filter(Boolean).join('\n\n'),
        goesOn: `at ${label}`,
        confirmLabel: 'Checkout',
        foresee: foreseeChange(projectId, { by: 'switch', name: sha, kind: 'commit' }),
      })
      if (!isSure) return false
      const isDone = await attempt(options => store.checkoutGitCommit(projectId, sha, options), {
        title: 'Checkout failed',
        fallback: 'The commit could not be checked out.',
        switches: true,
        ref: sha,
        projectId,
      })
      if (isDone) tell('success', 'git-commit-vertical', `Checked out ${label}`, 'HEAD is detached.')
      return isDone
    },
    async createTagFromDialog(input) {
      const { projectId, remote } = store.state.git.tagDialog
      const result = await attempt(options => store.submitGitTagDialog(input, options), {
        title: 'Could not create tag',
        fallback: 'Git refused the tag name.',
        ...(projectId && input.push && { remote: { projectId, name: 'Push' } }),
      })
      if (!result) return false
      const description = result.isPushed ? `Pushed to ${remote}.` : undefined
      tell('success', 'tag', `Created ${input.name.trim()}`, description)
      return true
    },
    async pushTag(projectId, name) {
      const isDone = await attempt(options => store.pushGitTag(projectId, name, options), {
        title: 'Push failed',
        fallback: `${name} could not be pushed.`,
        remote: { projectId, name: 'Push' },
      })
      if (isDone) tell('success', 'tag', `Pushed ${name}`)
      return isDone
    },
    async deleteTag(projectId, name) {
      const isSure = await ask({
        title: 'Delete tag?',
        description: `This will delete "${name}" from this repository. The tag stays on any remote that already has it, and comes back from there with the next fetch.`,
        confirmLabel: 'Delete',
      })
      if (!isSure) return false
      const tags = await attempt(options => store.deleteGitTag(projectId, name, options), {
        title: 'Delete failed',
        fallback: `${name} could not be deleted.`,
      })
      if (tags) tell('success', 'tag', `Deleted ${name}`)
      return tags !== null
    },
    async deleteRemoteTag(projectId, name) {
      const remote = (await readMainRemote(store.getProjectById(projectId)?.path)) ?? 'origin'
      const isSure = await ask({
        title: `Delete tag on ${remote}?`,
        description: `This will delete "${name}" from the remote for everybody. This cannot be undone.`,
        confirmLabel: `Delete on ${remote}`,
      })
      if (!isSure) return false
      const isDone = await attempt(options => store.deleteGitRemoteTag(projectId, name, options), {
        title: 'Delete failed',
        fallback: `${name} could not be deleted on ${remote}.`,
        remote: { projectId, name: 'Delete' },
      })
      if (isDone) tell('success', 'tag', `Deleted ${name} on ${remote}`)
      return isDone
    },
  }
}
