/*
 * Connects the shortcuts of the focused explorer row with functions to run. A row's verbs come
 * either from its menu, matched by command name, or from its place among the projects. A verb that
 * doesn't apply is absent from the result rather than set to a function that does nothing.
 */
import type { MenuGroups } from '../app/menu-entry.ts'

/** The actions of the focused row, with the commands whose shortcuts trigger them. */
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
export type ExplorerRowVerbs = Partial<Record<ExplorerRowVerb, () => unknown>>

/** Takes the actions from a row's menu, so that the shortcuts shown there do the same as the entries. */
export function verbsOfMenu<Action>(
  groups: MenuGroups<Action>,
  run: (action: Action) => unknown,
): ExplorerRowVerbs {
  const verbs: ExplorerRowVerbs = {}
  for (const [verb, command] of Object.entries(explorerTreeShortcutActions)) {
    // Takes the first entry with the command, across all groups. Commands the menu lacks are
    // skipped.
    const action = groups.flat().find(entry => entry.command === command)?.action
    // Compared with undefined, so that an action that is falsy, such as 0 or an empty string,
    // still counts.
    if (action !== undefined) verbs[verb as ExplorerRowVerb] = () => run(action)
  }
  return verbs
}

export function projectRowVerbs(
  projectId: string,
  {
    projectIds,
    reorder,
    openTerminal,
    remove,
  }: {
    /** The projects in the order of their rows. */
    projectIds: readonly string[]
    reorder: (projectId: string, targetId: string, position: 'before' | 'after') => unknown
    openTerminal: () => unknown
    remove: () => unknown
  },
): ExplorerRowVerbs {
  // Without the check for a missing project, -1 + 1 would pick the first project as the one below.
  // In a, b, c, project b gets a and c; project a has nothing above it, so it gets no
  // `moveProjectUp`.
  const at = projectIds.indexOf(projectId)
  const [above, below] = at < 0 ? [] : [projectIds[at - 1], projectIds[at + 1]]
  return {
    openTerminal,
    delete: remove,
    ...(above && { moveProjectUp: () => reorder(projectId, above, 'before') }),
    ...(below && { moveProjectDown: () => reorder(projectId, below, 'after') }),
  }
}
