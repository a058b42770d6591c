import type { GitLogCommit, GitOperationResult } from '@shared/contract/git.ts'
import { describeGitOperation } from '@/model/git/operation-texts.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'

const ICON = 'i-lucide-git-merge'

/** Goes on with what is in progress in a repository, and tells how that ended. */
export interface GitCommitActions {
  /** These are true when it went on without conflicts. */
  continueOperation: (projectId: string, cwd: string) => Promise<boolean>
  skipOperation: (projectId: string, cwd: string) => Promise<boolean>
  /** Asks first. */
  abortOperation: (projectId: string, cwd: string) => Promise<boolean>
  revertCommit: (projectId: string, commit: NamedCommit) => Promise<boolean>
  /** A hard reset asks, and offers to keep what isn't committed. */
  resetToCommit: (projectId: string, commit: NamedCommit, mode: 'soft' | 'mixed' | 'hard') => Promise<boolean>
  checkoutCommit: (projectId: string, commit: NamedCommit) => Promise<boolean>
  /** Names the commit for which the dialog is open. */
  createTagFromDialog: (input: { name: string; message?: string; push: boolean }) => Promise<boolean>
}
type NamedCommit = Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject'>

export function useGitCommitActions(): GitCommitActions {
  const store = useVelmora()
  const toasts = useToastQueue()

  function tell(verb: 'continue' | 'skip' | 'abort', result: GitOperationResult | null): boolean {
    if (!result) return false
    const { status, operation } = result
    if (status === 'conflicts' && operation) {
      const count = operation.conflictedPaths.length
      toasts.add({
        title: `${describeGitOperation(operation)} — conflicts remain`,
        description: `${count} file${count === 1 ? '' : 's'} still need${count === 1 ? 's' : ''} resolving.`,
        color: 'warning',
        icon: ICON,
      })
      return false
    }
    toasts.add({
      title: verb === 'abort' ? 'Operation aborted' : 'Operation finished',
      color: 'success',
      icon: ICON,
    })
    return true
  }
  return {
    continueOperation: async (projectId: string, cwd: string) =>
      tell('continue', await store.continueGitOperation(projectId, cwd)),
    skipOperation: async (projectId: string, cwd: string) =>
      tell('skip', await store.skipGitOperation(projectId, cwd)),
    async abortOperation(projectId: string, cwd: string): Promise<boolean> {
      const operation = store.getGitRepoSnapshot(projectId)?.summary.operation
      const name = operation ? describeGitOperation(operation) : 'The operation'
      const isSure = await askConfirmation({
        title: 'Abort operation?',
        description: `${name} will be undone and the repository restored to where it started.`,
        confirmLabel: 'Abort',
        confirmColor: 'error',
      })
      return isSure === true && tell('abort', await store.abortGitOperation(projectId, cwd))
    },
    async revertCommit(projectId: string, { sha, shortSha, subject }: NamedCommit): Promise<boolean> {
      const isSure = await askConfirmation({
        title: 'Revert commit?',
        description: `A new commit undoing "${subject}" (${shortSha}) will be created.`,
        confirmLabel: 'Revert',
        confirmColor: 'error',
      })
      const result = isSure === true ? await store.revertGitCommit(projectId, sha) : null
      if (!result) return false
      if (result.status === 'conflicts') {
        const description = 'Resolve the conflicts, then continue from the banner.'
        toasts.add({ title: 'Revert paused on conflicts', description, color: 'warning', icon: ICON })
        return false
      }
      const description = `${shortSha} was reverted.`
      toasts.add({ title: 'Reverted commit', description, color: 'success', icon: 'i-lucide-undo-2' })
      return true
    },
    async resetToCommit(projectId, { sha, shortSha, subject }, mode): Promise<boolean> {
      let stashFirst = false
      if (mode === 'hard') {
        // What was edited since the list was read counts too.
        const summary = (await store.refreshGitProjectSummary(projectId))?.summary
        const isDirty = summary?.dirty ?? true
        const answer = await askConfirmation({
          title: `Reset ${summary?.branch ?? 'HEAD'} to ${shortSha}?`,
          description: `The branch goes back to "${subject}".${
            isDirty ? ' Changes that are not committed are lost, unless they are stashed first.' : ''
          }`,
          confirmLabel: isDirty ? 'Discard changes and reset' : 'Reset',
          ...(isDirty && { secondaryLabel: 'Stash and reset' }),
          confirmColor: 'error',
        })
        if (!answer) return false
        stashFirst = answer === 'secondary'
      }
      if (!(await store.resetGitBranch(projectId, sha, mode, { stashFirst }))) return false
      const left = { soft: 'staged', mixed: 'left unstaged', hard: '' }[mode]
      toasts.add({
        title: `Reset to ${shortSha}`,
        ...(left && { description: `The branch moved; the commit contents are ${left}.` }),
        ...(stashFirst && { description: 'What was not committed is in the stash list.' }),
        color: 'success',
        icon: 'i-lucide-undo-2',
      })
      return true
    },
    async createTagFromDialog(input): Promise<boolean> {
      const before = store.state.error
      if (!(await store.submitGitTagDialog(input))) return false
      const isPushed = input.push && store.state.error === before
      toasts.add({
        title: `Created ${input.name.trim()}`,
        ...(isPushed && { description: 'Pushed to origin.' }),
        color: 'success',
        icon: 'i-lucide-tag',
      })
      return true
    },
    async checkoutCommit(projectId, { sha, shortSha }): Promise<boolean> {
      const isSure = await askConfirmation({
        title: `Detach HEAD at ${shortSha}?`,
        description: 'The repository will not be on a branch until you check one out again.',
        confirmLabel: 'Checkout',
        confirmColor: 'warning',
      })
      if (isSure !== true || !(await store.checkoutGitCommit(projectId, sha))) return false
      toasts.add({
        title: `Checked out ${shortSha}`,
        description: 'HEAD is detached.',
        color: 'success',
        icon: 'i-lucide-git-commit-vertical',
      })
      return true
    },
  }
}
