/*
 * Decides which actions a commit offers and builds its menu from them. `isCommitActionAvailable`
 * holds the rules, and `buildCommitActionMenu` asks it whether to disable an ordinary item.
 * Whether an item is in the menu at all depends on the surface, on `isLocal`, on the pull request
 * and on the current branch. Each leaf of the menu carries a `CommitAction` as plain data; nothing
 * is run here.
 */
import type { GitLogCommit } from '@shared/contract/git.ts'

export type GitResetMode = 'soft' | 'mixed' | 'hard'
export type CommitAction =
  | {
      type:
        | 'openDiff'
        | 'blameAt'
        | 'compareWithHead'
        | 'blameParent'
        | 'copyHash'
        | 'cherryPick'
        | 'createBranch'
        | 'createTag'
        | 'checkout'
        | 'revert'
    }
  | { type: 'reset'; mode: GitResetMode }
  | { type: 'openPullRequest'; number: number }
type CommitActionType = CommitAction['type']

export type CommitActionSurface = 'commit' | 'fileHistory' | 'blame'
export interface CommitActionContext {
  commit: Pick<GitLogCommit, 'sha' | 'head'>
  surface: CommitActionSurface
  /** Whether the commit is in a repository of one of the projects. */
  isLocal: boolean
  canBlameParent?: boolean
  /** The pull request whose merge added the commit. */
  pullRequestNumber: number | null
  /** The current branch; null on a detached HEAD. */
  resetBranch: string | null
}
/**
 * An item has either an `action` or `children`; the menu built below gives none both.
 */
export interface CommitMenuItem {
  label: string
  icon: string
  action?: CommitAction
  opensPane?: boolean
  disabled?: boolean
  color?: 'error'
  kbds?: string[]
  children?: CommitMenuItem[]
}

/** The commands with which shortcuts act on the focused commit. */
export const gitCommitShortcutActions = {
  copyHash: 'copyGitCommitHash',
  cherryPick: 'cherryPickGitCommit',
  checkout: 'checkoutGitCommit',
  revert: 'revertGitCommit',
  reset: 'resetToGitCommit',
  createBranch: 'createGitBranchAtCommit',
  createTag: 'createGitTagAtCommit',
} as const satisfies Partial<Record<CommitActionType, string>>
export type CommitVerb = keyof typeof gitCommitShortcutActions

/**
 * The order of the checks matters: copying a hash and cherry picking are decided before `isLocal`,
 * so they don't need a local repository. The other types do, and a reset also needs a current
 * branch: on a detached HEAD it is unavailable even for a local commit.
 */
export function isCommitActionAvailable(
  { commit, isLocal, resetBranch }: Omit<CommitActionContext, 'surface' | 'pullRequestNumber'>,
  type: CommitActionType,
): boolean {
  if (type === 'copyHash') return true
  if (type === 'cherryPick') return !commit.head
  return isLocal && (type !== 'reset' || resetBranch !== null)
}

export function buildCommitActionMenu(
  context: CommitActionContext,
  keysOf: (type: CommitActionType) => string[] = () => [],
): CommitMenuItem[][] {
  const { surface, canBlameParent, isLocal, pullRequestNumber, resetBranch } = context
  // Reset and pull request items are built separately, because their actions also need a mode or a
  // number.
  const item = (
    type: Exclude<CommitActionType, 'reset' | 'openPullRequest'>,
    label: string,
    icon: string,
  ): CommitMenuItem => ({
    label,
    icon: `i-lucide-${icon}`,
    action: { type },
    kbds: keysOf(type),
    disabled: !isCommitActionAvailable(context, type),
  })
  const pane = (...given: Parameters<typeof item>) => ({ ...item(...given), opensPane: true })
  // Only the hard reset is marked as an error, and it alone shows the keys of `reset`.
  const reset = (mode: GitResetMode, label: string, icon: string): CommitMenuItem => ({
    label,
    icon: `i-lucide-${icon}`,
    action: { type: 'reset', mode },
    ...(mode === 'hard' && { color: 'error', kbds: keysOf('reset') }),
  })
  // The items are built before `shown` is tested. With no pull request, an item with a null number
  // is therefore made and then dropped, which is why the `!` on that number does no harm.
  const when = (shown: unknown, ...items: CommitMenuItem[]) => (shown ? items : [])
  const groups: CommitMenuItem[][] = [
    [
      ...when(surface !== 'commit', pane('openDiff', 'Open commit diff', 'file-diff')),
      ...when(
        surface === 'fileHistory',
        pane('blameAt', 'Blame here', 'user-search'),
        pane('compareWithHead', 'Compare with HEAD', 'git-compare-arrows'),
      ),
      ...when(surface === 'blame' && canBlameParent, item('blameParent', 'Blame at parent', 'history')),
    ],
    [
      ...when(pullRequestNumber, {
        label: `Open pull request #${pullRequestNumber}`,
        icon: 'i-lucide-git-pull-request',
        action: { type: 'openPullRequest', number: pullRequestNumber! },
        opensPane: true,
      }),
      item('copyHash', 'Copy commit hash', 'copy'),
      item('cherryPick', 'Cherry pick', 'git-merge'),
    ],
    when(
      isLocal,
      item('createBranch', 'Create branch here…', 'git-branch-plus'),
      item('createTag', 'Create tag here…', 'tag'),
      item('checkout', 'Checkout (detached)', 'git-commit-vertical'),
    ),
    [
      ...when(isLocal, item('revert', 'Revert…', 'undo-2')),
      ...when(isLocal && resetBranch, {
        label: `Reset ${resetBranch} to here`,
        icon: 'i-lucide-rotate-ccw',
        children: [
          reset('soft', 'Soft', 'layers'),
          reset('mixed', 'Mixed', 'layers-2'),
          reset('hard', 'Hard', 'trash-2'),
        ],
      }),
    ],
  ]
  // Groups can end up empty. For a commit that isn't local, on the surface `commit`, the first,
  // third and fourth are, so only the group with the copy and cherry pick items remains.
  return groups.filter(group => group.length)
}
