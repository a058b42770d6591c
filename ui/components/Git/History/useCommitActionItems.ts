import type { GitLogCommit } from '@shared/contract/git.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { useHasForgeRepo } from '@/components/PullRequest/useHasForgeRepo.ts'
import {
  buildCommitActionMenu,
  gitCommitShortcutActions,
  type CommitAction,
  type CommitActionContext,
  type CommitActionSurface,
  type CommitMenuItem,
  type CommitVerb,
  isCommitActionAvailable,
} from '@/model/git/commit-actions.ts'
import { pullRequestNumberFromCommitMessage } from '@/model/git/commit-pull-request.ts'
import { whileAtRef } from '@/store/git/slow-refs.ts'
import { useGitCommitActions } from '@/store/git/useGitCommitActions.ts'
import { openPullRequestPaneFromGitSurface } from '@/store/pull-requests/link-routing.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useGitFileActions } from '../useGitFileActions.ts'

export type MenuCommit = Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject' | 'head'>

export const ROW_VERBS = Object.keys(gitCommitShortcutActions) as CommitVerb[]

const READING: ReadonlySet<CommitAction['type'] | undefined> = new Set([
  'openDiff',
  'blameAt',
  'blameParent',
  'compareWithHead',
  'copyHash',
  'openPullRequest',
] as const)

export interface CommitMenu {
  itemsOf: (commit: MenuCommit, details?: { canBlameParent?: boolean }) => DropdownMenuItem[][]
  /** Runs the action of a shortcut. Returns whether the action was available. */
  runVerb: (commit: MenuCommit, verb: CommitVerb) => boolean
}

export function useCommitActionItems(options: {
  projectId: () => string | null
  surface: CommitActionSurface
  /** Actions whose shortcuts the menu shows. Set only those that work where the menu opens. */
  shownKeys?: readonly CommitVerb[]
  onHostAction?: (action: CommitAction, commit: MenuCommit) => unknown
  onCherryPicked?: () => unknown
}): CommitMenu {
  const store = useVelmora()
  const hasForgeRepo = useHasForgeRepo(options.projectId)
  const commits = useGitCommitActions()
  const kbdsOf = useShortcutKbds()
  const { copyText } = useGitFileActions(() => null)

  const readBranch = () => store.getGitRepoSnapshot(options.projectId() ?? '')?.summary.branch
  async function runAt(
    projectId: string | null,
    action: CommitAction,
    commit: MenuCommit,
    branch?: string | null,
  ): Promise<void> {
    if (action.type === 'copyHash') return copyText(commit.sha)
    if (!projectId) return
    switch (action.type) {
      case 'cherryPick':
        if (await commits.cherryPickCommit(projectId, commit.sha, branch)) await options.onCherryPicked?.()
        break
      case 'createBranch':
        await store.openGitBranchPicker(projectId, { startPoint: commit })
        break
      case 'createTag':
        store.openGitTagDialog(projectId, commit)
        break
      case 'checkout':
        await commits.checkoutCommit(projectId, commit)
        break
      case 'openPullRequest':
        await openPullRequestPaneFromGitSurface(projectId, action.number, null)
        break
      case 'revert':
        await commits.revertCommit(projectId, commit)
        break
      case 'reset':
        await commits.resetToCommit(projectId, commit, action.mode, branch)
        break
      default:
        await options.onHostAction?.(action, commit)
    }
  }
  async function run(action: CommitAction, commit: MenuCommit, branch = readBranch()): Promise<void> {
    const projectId = options.projectId()
    await whileAtRef(projectId ?? '', commit.sha, () => runAt(projectId, action, commit, branch))
  }
  function contextOf(commit: MenuCommit): CommitActionContext {
    const projectId = options.projectId()
    const summary = projectId ? store.getGitRepoSnapshot(projectId)?.summary : null
    const { surface } = options
    return {
      commit,
      surface,
      isLocal: projectId !== null,
      pullRequestNumber: hasForgeRepo.value ? pullRequestNumberFromCommitMessage(commit.subject) : null,
      resetBranch: summary?.branch ?? null,
    }
  }
  const keysOf = (type: CommitAction['type']) => {
    const verb = options.shownKeys?.find(shown => shown === type)
    return verb ? kbdsOf(gitCommitShortcutActions[verb]) : []
  }
  return {
    itemsOf(commit, details) {
      // Read the current branch when the menu opens. Its items name this branch, and another may be checked out before the click.
      const branch = readBranch()
      const show = ({ action, opensPane, children, ...shown }: CommitMenuItem): DropdownMenuItem => ({
        ...shown,
        ...(opensPane && { class: 'pane-open-target' }),
        ...(children && { children: children.map(show) }),
        ...(action && { onSelect: () => void run(action, commit, branch) }),
      })
      const mayChange = hasRemoteControlPermission(store.state.settings, 'allowGitMutations')
      return buildCommitActionMenu({ ...contextOf(commit), ...details }, keysOf)
        .map(group => group.filter(({ action }) => mayChange || READING.has(action?.type)).map(show))
        .filter(({ length }) => length > 0)
    },
    runVerb(commit, verb) {
      if (!isCommitActionAvailable(contextOf(commit), verb)) return false
      void run(verb === 'reset' ? { type: verb, mode: 'hard' } : { type: verb }, commit)
      return true
    },
  }
}
