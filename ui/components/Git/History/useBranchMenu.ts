import type { DropdownMenuItem } from '@nuxt/ui'
import type { GitBranch } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { goToMenuRow } from '@/commands/shortcuts/menu-row.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import type { ExplorerRowVerbs } from '@/model/explorer/row-verbs.ts'
import { isBranchWithoutUpstream, isPublishedAs, pullPushLabel } from '@/model/git/branch-rows.ts'
import { branchGitTreeBinding } from '@/model/git/git-pane-bindings.ts'
import { copyText } from '@/platform/clipboard.ts'
import { compareBranch } from '@/store/git/compare-branch.ts'
import { useGitActions } from '@/store/git/useGitActions.ts'
import { useGitBranchActions } from '@/store/git/useGitBranchActions.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type Place = Pick<Project, 'id' | 'path'>

export interface BranchMenu {
  openBranch: (project: Place, branch: GitBranch) => unknown
  /** `shownKeys` adds the shortcuts to the items. Set it only where these shortcuts work. */
  itemsOf: (project: Place, branch: GitBranch, options?: { shownKeys?: boolean }) => DropdownMenuItem[][]
  /** Actions for the shortcuts of a branch's row. They are the same as in its menu. */
  verbsOf: (project: Place, branch: GitBranch) => ExplorerRowVerbs
}

/** Menu and row shortcuts of a branch, for all places that list branches. */
export function useBranchMenu(): BranchMenu {
  const store = useVelmora()
  const actions = useGitBranchActions()
  const git = useGitActions()
  const kbdsOf = useShortcutKbds()

  const openBranch = ({ id, path }: Place, branch: GitBranch) => {
    const { label, branchMode, branchRefs } = branchGitTreeBinding({ id, path, name: '' }, branch)
    return store.openGitCommitGraphPaneInDedicatedTab(id, path, label, { branchMode, branchRefs })
  }
  const currentOf = ({ id }: Place) => {
    const summary = store.getGitRepoSnapshot(id)?.summary
    return summary && !summary.detached ? summary.branch : null
  }

  const mayChange = () => hasRemoteControlPermission(store.state.settings, 'allowGitMutations')

  function verbsOf({ id }: Place, branch: GitBranch): ExplorerRowVerbs {
    const { current, kind, shortName } = branch
    const isLocal = kind === 'local'
    const copyReference = () => copyText(shortName)
    if (!mayChange()) return { copyReference }
    return {
      ...(!current && { checkoutBranch: () => actions.checkoutBranch(id, branch) }),
      createBranch: () => store.openGitBranchCreateDialog(id, shortName),
      ...(isLocal && { rename: () => store.openGitBranchRenameDialog(id, branch) }),
      ...((!isLocal || !current) && {
        deleteBranch: () => actions[isLocal ? 'deleteBranch' : 'deleteRemoteBranch'](id, branch),
      }),
      copyReference,
    }
  }

  return {
    openBranch,
    verbsOf,
    itemsOf(project, branch, { shownKeys = false } = {}) {
      const { kind, shortName } = branch
      const verbs = verbsOf(project, branch)
      const current = currentOf(project)
      const isLocal = kind === 'local'
      const isAlone = isBranchWithoutUpstream(branch)
      const ofPull = branch.current && store.getGitRepoSnapshot(project.id)?.summary.pullRequestPush
      const isNew = isAlone || (isLocal && !isPublishedAs(shortName, branch.upstream))
      const push = () =>
        branch.current && !isAlone ? git.push(project.id) : actions.publishBranch(project.id, branch)
      const item = (
        label: string,
        icon: string,
        run: (() => unknown) | undefined,
        { command, ...more }: { command?: string } & Partial<DropdownMenuItem> = {},
      ): DropdownMenuItem => ({
        label,
        icon: `i-lucide-${icon}`,
        disabled: !run,
        ...(shownKeys && command && { kbds: kbdsOf(command) }),
        onSelect() {
          if (command === 'renameExplorerRow') goToMenuRow()
          void run?.()
        },
        ...more,
      })
      const pane = { class: 'pane-open-target' }
      const change = (...given: Parameters<typeof item>) => (mayChange() ? [item(...given)] : [])
      return [
        [
          ...change('Checkout', 'check', verbs.checkoutBranch, { command: 'checkoutExplorerGitBranch' }),
          ...change('Create branch from…', 'git-branch-plus', verbs.createBranch, {
            command: 'createGitBranchFromRow',
          }),
        ],
        [
          ...(isLocal ? change('Rename…', 'pencil', verbs.rename, { command: 'renameExplorerRow' }) : []),
          ...(isLocal
            ? change('Delete…', 'trash-2', verbs.deleteBranch, { command: 'deleteExplorerGitBranch' })
            : change('Delete on remote…', 'cloud-off', verbs.deleteBranch, {
                command: 'deleteExplorerGitBranch',
              })),
          ...(ofPull
            ? change(
                pullPushLabel(ofPull),
                'upload',
                ofPull === 'blocked' ? undefined : () => git.push(project.id),
              )
            : isNew || branch.ahead
              ? change(isNew ? 'Publish' : 'Push', isNew ? 'cloud-upload' : 'upload', push)
              : []),
        ],
        current && current !== shortName
          ? [
              ...change(`Merge into ${current}`, 'git-merge', () =>
                actions.mergeBranch(project.id, shortName, { into: current }),
              ),
              ...change(`Rebase ${current} onto`, 'git-pull-request-arrow', () =>
                actions.rebaseBranch(project.id, shortName, current),
              ),
              item(
                `Compare with ${current}`,
                'git-compare',
                () => compareBranch(store, project, shortName, current),
                pane,
              ),
            ]
          : [],
        [
          item('Open in commit tree', 'git-commit-vertical', () => openBranch(project, branch), pane),
          item('Copy name', 'copy', verbs.copyReference, { command: 'copyExplorerRowReference' }),
        ],
      ].filter(group => group.length)
    },
  }
}
