import { worktreeEnvId } from '@shared/project-envs.ts'
import { toggleGitCommitSplit } from '@/store/git/commit-split.ts'
import { inRepository } from '@/store/git/in-repository.ts'
import { findMeantWorktree } from '@/store/git/meant-worktree.ts'
import { openProjectCommitPane } from '@/store/git/open-project-commit-pane.ts'
import { useGitActions } from '@/store/git/useGitActions.ts'
import { useGitStashActions } from '@/store/git/useGitStashActions.ts'
import { resolveGitPaneProjectId, resolveGitPaneRepository } from '../git-target.ts'
import { onActiveProject } from '../../active-project.ts'
import { findFocusedExplorerTree } from '../registries.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** Loads the git operations when the first one is used, so that the window starts faster. */
const loadOperations = async () => (await import('@/store/git/useGitCommitActions.ts')).useGitCommitActions()

export const createGitPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const actions = useGitActions()
  const stashes = useGitStashActions()

  const inProject = (act: (projectId: string) => unknown) => () => {
    const projectId = resolveGitPaneProjectId(store, target)
    if (!projectId) return false
    void act(projectId)
    return true
  }
  /** Creates a handler for the folder or worktree that a commit pane shows, as in the pane's menu. */
  const inCheckout = (act: (projectId: string, worktreePath: string | null) => unknown) => () => {
    const { projectId, worktreePath = null } = resolveGitPaneRepository(store, target) ?? {}
    if (!projectId || target.getActiveBinding()?.kind === 'gitWorktree') return false
    void act(projectId, worktreePath)
    return true
  }
  const withRemote = (act: (projectId: string) => unknown) => () =>
    !!target.getActivePaneProjectId() && inProject(act)()
  /** Runs a command in the worktree whose pane is active, or else in the project's own folder. */
  const inShownCheckout = (act: typeof actions.pull) => () => {
    const { projectId, worktreePath } = resolveGitPaneRepository(store, target) ?? {}
    if (!projectId || !worktreePath) return withRemote(id => act(id))()
    void act(projectId, { worktreePath })
    return true
  }
  const onOperation = (verb: 'continueOperation' | 'abortOperation') => () => {
    const { projectId, cwd, worktreePath } = resolveGitPaneRepository(store, target) ?? {}
    if (!projectId || !cwd) return false
    const snapshot = worktreePath
      ? store.getGitLinkedWorktreeSnapshot(projectId, worktreePath)
      : store.getGitRepoSnapshot(projectId)
    const operation = snapshot?.summary.operation
    if (!operation) return false
    const { kind, conflictedPaths } = operation
    if (verb === 'continueOperation' && (kind === 'bisect' || conflictedPaths.length)) return false
    void loadOperations().then(operations => operations[verb](projectId, cwd))
    return true
  }

  /**
   * Returns the worktree of the active pane. Null if the explorer has the focus, because its rows stand for the project's own
   * folder.
   */
  function findWorktreePath(projectId: string): string | null {
    const pane = findFocusedExplorerTree() ? null : target.getVisiblePane()
    const address = pane && { tabId: pane.tab.id, paneId: pane.paneId }
    return findMeantWorktree(store, projectId, address)?.path ?? null
  }

  return {
    // A project without a repository is allowed, because the pane offers to create one.
    openGitCommitPane: onActiveProject(store, project => {
      const worktreePath = findWorktreePath(project.id)
      const envId = worktreePath ? worktreeEnvId(worktreePath) : undefined
      // The focus is removed from the explorer first, because a pane doesn't take it from there.
      const holder = document.activeElement
      if (holder instanceof HTMLElement && holder.closest('[data-explorer-panel]')) holder.blur()
      const before = store.activePaneId.value
      void openProjectCommitPane(store, project, envId)
      // The pane was active already. Pressing the shortcut again moves the focus to the commit message.
      if (before && store.activePaneId.value === before) store.requestPaneFocus(before)
    }),
    openGitBranchPicker: onActiveProject(store, project => {
      const worktreePath = findWorktreePath(project.id)
      return inRepository(store, project, () => store.openGitBranchPicker(project.id, { worktreePath }))
    }),
    splitGitCommits: () =>
      target.getActiveBinding()?.kind === 'gitCommit' &&
      resolveGitPaneProjectId(store, target) !== null &&
      target.withActivePane(paneId => (toggleGitCommitSplit(store, paneId), true)),
    syncGitRepository: withRemote(actions.sync),
    fetchGitRepository: withRemote(actions.fetch),
    pullGitRepository: inShownCheckout(actions.pull),
    pullGitProjectRebase: withRemote(actions.pullWithRebase),
    pushGitRepository: inShownCheckout(actions.push),
    undoLastGitCommit: inCheckout(async (...place) => (await loadOperations()).undoLastCommit(...place)),
    amendLastGitCommit: inCheckout(async (...place) => (await loadOperations()).amendLastCommit(...place)),
    amendLastGitCommitMessage: inCheckout(async (...place) =>
      (await loadOperations()).openAmendMessageDialog(...place),
    ),
    openGitStashDialog: inCheckout(store.openGitStashDialog),
    popLatestGitStash: inCheckout(stashes.popLatestStash),
    continueGitOperation: onOperation('continueOperation'),
    abortGitOperation: onOperation('abortOperation'),
  }
}
