import type { GitBranch, GitOperationResult } from '@shared/contract/git.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'

type Branch = Pick<GitBranch, 'name' | 'shortName' | 'kind' | 'remote'>

/** What can be done with a branch; each tells how it ended, and asks before anything is lost. */
export interface GitBranchActions {
  checkoutBranch: (projectId: string, branch: Branch) => Promise<boolean>
  /** Makes a branch, at HEAD if no commit is named, and checks it out. */
  createBranch: (projectId: string, name: string, startSha?: string) => Promise<boolean>
  deleteBranch: (projectId: string, branch: Branch) => Promise<boolean>
  deleteRemoteBranch: (projectId: string, branch: Branch) => Promise<boolean>
  publishBranch: (projectId: string, branch: Branch) => Promise<boolean>
  mergeBranch: (projectId: string, name: string) => Promise<boolean>
  rebaseBranch: (projectId: string, onto: string) => Promise<boolean>
}

export function useGitBranchActions(): GitBranchActions {
  const store = useVelmora()
  const toasts = useToastQueue()
  const branchOf = (projectId: string) => store.getGitRepoSnapshot(projectId)?.summary.branch ?? null
  const tell = (
    color: Toast['color'],
    title: string,
    description?: string,
    more: { icon?: string; actions?: Toast['actions'] } = {},
  ) => toasts.add({ color, title, icon: 'i-lucide-git-branch', ...(description && { description }), ...more })
  const ask = async (title: string, description: string, confirmLabel: string) =>
    (await askConfirmation({ title, description, confirmLabel, confirmColor: 'error' })) === true

  function tellOperation(
    projectId: string,
    result: GitOperationResult | null,
    [name, done]: [string, string],
  ): boolean {
    if (!result) return false
    if (result.status === 'done') {
      tell('success', done, undefined, { icon: 'i-lucide-git-merge' })
      return true
    }
    const count = result.operation?.conflictedPaths.length ?? 0
    const project = store.getProjectById(projectId)
    const open = () =>
      project && void store.openGitCommitPaneInDedicatedTab(projectId, project.path, `Git · ${project.name}`)
    tell(
      'warning',
      `${name} paused on conflicts`,
      `${count} file${count === 1 ? ' needs' : 's need'} resolving.`,
      { icon: 'i-lucide-git-merge', actions: [{ label: 'Open commit pane', onClick: open }] },
    )
    return false
  }

  return {
    async checkoutBranch(projectId, branch) {
      const before = branchOf(projectId)
      if (!(await store.checkoutGitBranch(projectId, branch))) return false
      const now = branchOf(projectId) ?? branch.shortName
      if (now === before) tell('neutral', `Already on ${now}`)
      else tell('success', `Switched to ${now}`, before ? `Was on ${before}.` : undefined)
      return true
    },
    async createBranch(projectId, name, startSha) {
      const isMade = await store.createGitBranchAt(projectId, name, startSha ?? null, { checkout: true })
      if (isMade) tell('success', `Created branch ${name}`, 'Switched to the new branch.')
      return isMade
    },
    async deleteBranch(projectId, { shortName }) {
      const loss = `"${shortName}" will be deleted from this repository. Any branch on a remote is left alone.`
      if (!(await ask('Delete branch?', loss, 'Delete'))) return false
      let reply = await store.deleteGitBranch(projectId, shortName)
      if (reply?.status === 'notMerged') {
        const more = `${reply.message}\n\nDeleting it now discards those commits. This cannot be undone.`
        if (!(await ask('Delete unmerged branch?', more, 'Delete anyway'))) return false
        reply = await store.deleteGitBranch(projectId, shortName, { force: true })
      }
      if (reply?.status !== 'deleted') return false
      tell('success', `Deleted ${shortName}`)
      return true
    },
    async deleteRemoteBranch(projectId, branch) {
      const remote = branch.remote ?? branch.shortName.split('/')[0]!
      const name = branch.shortName.startsWith(`${remote}/`)
        ? branch.shortName.slice(remote.length + 1)
        : branch.shortName
      const loss = 'This deletes the branch from the remote for everybody. This cannot be undone.'
      if (!(await ask(`Delete ${name} on ${remote}?`, loss, `Delete on ${remote}`))) return false
      const isGone = await store.deleteGitRemoteBranch(projectId, remote, name)
      if (isGone) tell('success', `Deleted ${name} on ${remote}`)
      return isGone
    },
    async publishBranch(projectId, { shortName }) {
      const isThere = await store.publishGitBranch(projectId, shortName)
      if (isThere)
        tell('success', `Published ${shortName}`, 'The branch now tracks its remote.', {
          icon: 'i-lucide-cloud-upload',
        })
      return isThere
    },
    mergeBranch: async (projectId, name) =>
      tellOperation(projectId, await store.mergeGitBranch(projectId, name), ['Merge', `Merged ${name}`]),
    rebaseBranch: async (projectId, onto) =>
      tellOperation(projectId, await store.rebaseGitBranch(projectId, onto), [
        'Rebase',
        `Rebased onto ${onto}`,
      ]),
  }
}
