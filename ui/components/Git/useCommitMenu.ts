/*
 * Builds the grouped dropdown items for a commit and carries out the one that is chosen. The
 * returned function asks buildCommitActionMenu for the entries, and show turns each into an item
 * whose selection calls run. From there the action goes to the clipboard, the git actions, a store
 * dialog or the host's callback. The project is read once for building the menu and again on
 * selection, so a choice applies to the project of that moment.
 */
import type { GitLogCommit } from '@shared/contract/git.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import {
  buildCommitActionMenu,
  type CommitAction,
  type CommitActionSurface,
  type CommitMenuItem,
} from '@/model/git/commit-actions.ts'
import { useGitActions } from '@/store/git/useGitActions.ts'
import { useGitCommitActions } from '@/store/git/useGitCommitActions.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useGitFileActions } from './useGitFileActions.ts'

type Commit = Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject' | 'head'>

/** The menu of a commit. What only the place knows where it is shown goes to `onHostAction`. */
export function useCommitMenu(options: {
  projectId: () => string | null
  surface: CommitActionSurface
  onHostAction?: (action: CommitAction, commit: Commit) => unknown
}): (commit: Commit, details?: { canBlameParent?: boolean }) => DropdownMenuItem[][] {
  const store = useVelmora()
  const git = useGitActions()
  const commits = useGitCommitActions()
  const { copyText } = useGitFileActions(() => null)

  function run(action: CommitAction, commit: Commit): unknown {
    const projectId = options.projectId()
    // Copying the hash needs no project, so it comes before the check that ends the other actions.
    if (action.type === 'copyHash') return copyText(commit.sha)
    if (!projectId) return null
    switch (action.type) {
      case 'cherryPick':
        return git.cherryPickCommit(projectId, commit.sha)
      case 'createBranch':
        return store.openGitBranchCreateDialog(projectId, commit.sha)
      case 'checkout':
        return commits.checkoutCommit(projectId, commit)
      case 'revert':
        return commits.revertCommit(projectId, commit)
      case 'reset':
        return commits.resetToCommit(projectId, commit, action.mode)
      default:
        return options.onHostAction?.(action, commit)
    }
  }
  return (commit, details) => {
    const projectId = options.projectId()
    const summary = projectId ? store.getGitRepoSnapshot(projectId)?.summary : null
    // Takes action, opensPane and children out of the entry so that they don't reach the dropdown
    // unconverted. Submenus go through show again, at whatever depth.
    const show = ({ action, opensPane, children, ...shown }: CommitMenuItem): DropdownMenuItem => ({
      ...shown,
      ...(opensPane && { class: 'pane-open-target' }),
      ...(children && { children: children.map(show) }),
      ...(action && { onSelect: () => void run(action, commit) }),
    })
    const context = { commit, surface: options.surface, resetBranch: summary?.branch ?? null, ...details }
    return buildCommitActionMenu(context).map(group => group.map(show))
  }
}
