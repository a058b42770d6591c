import type { MenuGroups } from '../app/menu-entry.ts'

/** What a key can do with the row that has the keyboard, and the command whose key it is. */
export const explorerTreeShortcutActions = {
  rename: 'renameExplorerRow',
  newItem: 'newExplorerProjectItem',
  stop: 'stopExplorerRow',
  focusFilter: 'focusExplorerTreeFilter',
  openInNewTab: 'openExplorerRowInNewTab',
  openTerminal: 'openExplorerRowTerminal',
  openPullRequestChanges: 'openPullRequestChanges',
  moveProjectUp: 'moveExplorerProjectUp',
  moveProjectDown: 'moveExplorerProjectDown',
  runTrigger: 'runExplorerAutomationTrigger',
  delete: 'deleteExplorerRow',
  togglePinned: 'toggleExplorerRowPinned',
  remoteAction: 'runGitProjectRemoteAction',
  checkoutBranch: 'checkoutExplorerGitBranch',
  createBranch: 'createGitBranchFromRow',
  deleteBranch: 'deleteExplorerGitBranch',
  copyReference: 'copyExplorerRowReference',
  checkoutPullRequest: 'checkoutPullRequestRow',
  checkoutPullRequestEnv: 'checkoutPullRequestRowEnv',
  markRead: 'markExplorerRowRead',
  openInBrowser: 'openExplorerRowInBrowser',
} as const

export type ExplorerRowVerb = keyof typeof explorerTreeShortcutActions
/** What of it a row knows. */
export type ExplorerRowVerbs = Partial<Record<ExplorerRowVerb, () => unknown>>

/** The keys that stand beside the entries of a row's menu do what the entries do. */
export function verbsOfMenu<Action>(
  groups: MenuGroups<Action>,
  run: (action: Action) => unknown,
): ExplorerRowVerbs {
  const verbs: ExplorerRowVerbs = {}
  for (const [verb, command] of Object.entries(explorerTreeShortcutActions)) {
    const action = groups.flat().find(entry => entry.command === command)?.action
    if (action !== undefined) verbs[verb as ExplorerRowVerb] = () => run(action)
  }
  return verbs
}

/** What every tree with rows of projects does with one. */
export function projectRowVerbs(
  projectId: string,
  {
    projectIds,
    reorder,
    openTerminal,
    remove,
  }: {
    /** The projects that have a row, from top to bottom. */
    projectIds: readonly string[]
    reorder: (projectId: string, targetId: string, position: 'before' | 'after') => unknown
    openTerminal: () => unknown
    remove: () => unknown
  },
): ExplorerRowVerbs {
  const at = projectIds.indexOf(projectId)
  const [above, below] = at < 0 ? [] : [projectIds[at - 1], projectIds[at + 1]]
  return {
    openTerminal,
    delete: remove,
    ...(above && { moveProjectUp: () => reorder(projectId, above, 'before') }),
    ...(below && { moveProjectDown: () => reorder(projectId, below, 'after') }),
  }
}
