import type { GitOperationResult } from '@shared/contract/git.ts'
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
}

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
  }
}
