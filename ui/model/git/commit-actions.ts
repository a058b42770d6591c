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
        | 'checkout'
        | 'revert'
    }
  | { type: 'reset'; mode: GitResetMode }

export type CommitActionSurface = 'commit' | 'fileHistory' | 'blame'
export interface CommitActionContext {
  commit: Pick<GitLogCommit, 'sha' | 'head'>
  surface: CommitActionSurface
  canBlameParent?: boolean
  /** The branch that is checked out; null when none is. */
  resetBranch: string | null
}
export interface CommitMenuItem {
  label: string
  icon: string
  action?: CommitAction
  opensPane?: boolean
  disabled?: boolean
  color?: 'error'
  children?: CommitMenuItem[]
}

/** What can be done with a commit, wherever it is shown. */
export function buildCommitActionMenu(context: CommitActionContext): CommitMenuItem[][] {
  const { commit, surface, canBlameParent, resetBranch } = context
  const item = (type: Exclude<CommitAction['type'], 'reset'>, label: string, icon: string) => ({
    label,
    icon: `i-lucide-${icon}`,
    action: { type } as CommitAction,
  })
  const pane = (...given: Parameters<typeof item>) => ({ ...item(...given), opensPane: true })
  const reset = (mode: GitResetMode, label: string, icon: string): CommitMenuItem => ({
    label,
    icon: `i-lucide-${icon}`,
    action: { type: 'reset', mode },
    ...(mode === 'hard' && { color: 'error' }),
  })
  const groups: CommitMenuItem[][] = [
    [
      ...(surface === 'commit' ? [] : [pane('openDiff', 'Open commit diff', 'file-diff')]),
      ...(surface === 'fileHistory'
        ? [
            pane('blameAt', 'Blame here', 'user-search'),
            pane('compareWithHead', 'Compare with HEAD', 'git-compare-arrows'),
          ]
        : []),
      ...(surface === 'blame' && canBlameParent ? [item('blameParent', 'Blame at parent', 'history')] : []),
    ],
    [
      item('copyHash', 'Copy commit hash', 'copy'),
      { ...item('cherryPick', 'Cherry pick', 'git-merge'), disabled: commit.head },
    ],
    [
      item('createBranch', 'Create branch here…', 'git-branch-plus'),
      item('checkout', 'Checkout (detached)', 'git-commit-vertical'),
    ],
    [
      { ...item('revert', 'Revert…', 'undo-2') },
      ...(resetBranch
        ? [
            {
              label: `Reset ${resetBranch} to here`,
              icon: 'i-lucide-rotate-ccw',
              children: [
                reset('soft', 'Soft', 'layers'),
                reset('mixed', 'Mixed', 'layers-2'),
                reset('hard', 'Hard', 'trash-2'),
              ],
            },
          ]
        : []),
    ],
  ]
  return groups.filter(group => group.length)
}
