/*
 * Turns a request for a view of a repository into a pane binding and hands it to the store's
 * `openPane`, whose promise goes back to the caller unchanged. The binding is built first, by a
 * shared factory; all openers but one then go through a helper that asks for a dedicated tab and
 * for reuse. No state is kept here, so the openers depend on no order of calls.
 */
import type {
  GitCommitGraphBinding,
  GitRefDiffBinding,
  PaneBinding,
} from '@shared/workspace/pane-binding-types.ts'
import {
  createGitBlameBinding,
  createGitCommitBinding,
  createGitCommitDiffBinding,
  createGitCommitGraphBinding,
  createGitFileHistoryBinding,
  createGitRefDiffBinding,
  createGitWorktreeBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import type { Velmora } from '../store-slices.ts'
import type { OpenedPane } from '../workspace/open-pane.ts'

type Opened = Promise<OpenedPane | null>
/**
 * The openers spread this tuple into the factories, so its order must match their parameters. All
 * three are strings, so the compiler wouldn't notice a swap.
 */
type InFolder = [projectId: string, cwd: string, label: string]

/** The ways to a view of a repository: the one that is open for it, or one in a tab of its own. */
export interface GitPaneOpeners {
  openGitCommitPaneInDedicatedTab: (...place: InFolder) => Opened
  addGitCommitPaneToActiveTab: (...place: InFolder) => Opened
  openGitCommitDiffPaneInDedicatedTab: (
    ...commit: [...InFolder, commitSha: string, options?: { path?: string | null }]
  ) => Opened
  openGitCommitGraphPaneInDedicatedTab: (
    ...graph: [...InFolder, options?: Partial<Pick<GitCommitGraphBinding, 'branchMode' | 'branchRefs'>>]
  ) => Opened
  openGitRefDiffPaneInDedicatedTab: (
    ...refs: [
      ...InFolder,
      Pick<GitRefDiffBinding, 'baseRef' | 'headRef'> & { mergeBase?: boolean; path?: string | null },
    ]
  ) => Opened
  openGitFileHistoryPaneInDedicatedTab: (...file: [...InFolder, path: string]) => Opened
  openGitBlamePaneInDedicatedTab: (...file: [...InFolder, path: string, rev?: string | null]) => Opened
  /**
   * Takes two paths, the project's root before the worktree's, so `InFolder` doesn't fit here.
   */
  openGitWorktreePaneInDedicatedTab: (
    projectId: string,
    projectRootPath: string,
    worktreePath: string,
    label: string,
  ) => Opened
}

export function createGitPaneOpeners(store: Pick<Velmora, 'openPane'>): GitPaneOpeners {
  // Not async: if a factory throws, the caller gets the exception directly, not a rejected
  // promise.
  const dedicated = (binding: PaneBinding) =>
    store.openPane({ binding, placement: { mode: 'dedicated' }, reuse: { dedicated: true, git: true } })
  return {
    openGitCommitPaneInDedicatedTab: (...place) => dedicated(createGitCommitBinding(...place)),
    // Passes no `reuse`, unlike the dedicated openers.
    addGitCommitPaneToActiveTab: (...place) =>
      store.openPane({ binding: createGitCommitBinding(...place), placement: { mode: 'activeTab' } }),
    // The factory takes the path by position, so the options are unpacked. Without options it gets
    // undefined, while an explicit null is passed on as null.
    openGitCommitDiffPaneInDedicatedTab: (projectId, cwd, label, sha, options) =>
      dedicated(createGitCommitDiffBinding(projectId, cwd, label, sha, options?.path)),
    openGitCommitGraphPaneInDedicatedTab: (projectId, cwd, label, options) =>
      dedicated(createGitCommitGraphBinding(projectId, cwd, label, options?.branchMode, options?.branchRefs)),
    openGitRefDiffPaneInDedicatedTab: (...refs) => dedicated(createGitRefDiffBinding(...refs)),
    openGitFileHistoryPaneInDedicatedTab: (...file) => dedicated(createGitFileHistoryBinding(...file)),
    openGitBlamePaneInDedicatedTab: (...file) => dedicated(createGitBlameBinding(...file)),
    openGitWorktreePaneInDedicatedTab: (...worktree) => dedicated(createGitWorktreeBinding(...worktree)),
  }
}
