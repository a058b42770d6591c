/*
 * Turns requests for Git views into bindings and passes them to `openPane`, each with a dedicated
 * placement. The openers differ in the binding they build and in which open panes they accept for
 * reuse. All but the worktree opener go through one helper, which sets the same reuse rules for
 * them. The result of `openPane` is returned as it is, so callers must expect null.
 */
import {
  createGitBlameBinding,
  createGitCommitBinding,
  createGitCommitDiffBinding,
  createGitCommitGraphBinding,
  createGitFileHistoryBinding,
  createGitRefDiffBinding,
  createGitWorktreeBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import type { GitCommitGraphBinding, PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import type { OpenedPane, OpenPane } from './open-pane-request.ts'

type Opened = Promise<OpenedPane | null>
/**
 * The first three parameters are common to these openers; `Others` appends the ones that a single
 * view needs.
 */
type OfRepository<Others extends unknown[] = []> = (
  projectId: string,
  cwd: string,
  label: string,
  ...others: Others
) => Opened
/**
 * Taken from the factory's fourth parameter, so the two types can't drift apart.
 */
type Refs = Parameters<typeof createGitRefDiffBinding>[3]
type Branches = Partial<Pick<GitCommitGraphBinding, 'branchMode' | 'branchRefs'>>

export interface GitPaneOpeners {
  openGitCommitPaneInDedicatedTab: OfRepository
  openGitCommitDiffPaneInDedicatedTab: OfRepository<[commitSha: string, options?: { path?: string }]>
  /** Opens the graph of commits. If `branches` is set, a graph that is already open switches to them. */
  openGitCommitGraphPaneInDedicatedTab: OfRepository<[branches?: Branches]>
  openGitRefDiffPaneInDedicatedTab: OfRepository<[refs: Refs]>
  openGitFileHistoryPaneInDedicatedTab: OfRepository<[path: string]>
  openGitBlamePaneInDedicatedTab: OfRepository<[path: string, rev?: string | null]>
  openGitWorktreePaneInDedicatedTab: (
    projectId: string,
    projectRootPath: string,
    worktreePath: string,
    label: string,
  ) => Opened
}

export function createGitPaneOpeners(openPane: OpenPane): GitPaneOpeners {
  // When `retargetOnHit` is false, the spread adds nothing and the request lacks the key
  // altogether.
  const dedicated = (binding: PaneBinding, retargetOnHit = false) =>
    openPane({
      binding,
      placement: { mode: 'dedicated' },
      reuse: { dedicated: true, git: true },
      ...(retargetOnHit && { retargetOnHit }),
    })
  return {
    // The arguments are handed on by position, so the order in `OfRepository` must match that of
    // the factory. This holds for each opener that spreads `place`.
    openGitCommitPaneInDedicatedTab: (...place) => dedicated(createGitCommitBinding(...place)),
    // The factory takes the path by position, so it is unpacked here. Without options, the path is
    // undefined.
    openGitCommitDiffPaneInDedicatedTab: (projectId, cwd, label, commitSha, { path } = {}) =>
      dedicated(createGitCommitDiffBinding(projectId, cwd, label, commitSha, path)),
    // Passing `branches` at all asks for a switch, even as an empty object. Leaving it out lets a
    // graph that is already open keep its branches.
    openGitCommitGraphPaneInDedicatedTab: (projectId, cwd, label, branches) =>
      dedicated(
        createGitCommitGraphBinding(projectId, cwd, label, branches?.branchMode, branches?.branchRefs),
        branches !== undefined,
      ),
    openGitRefDiffPaneInDedicatedTab: (...place) => dedicated(createGitRefDiffBinding(...place)),
    openGitFileHistoryPaneInDedicatedTab: (...place) => dedicated(createGitFileHistoryBinding(...place)),
    openGitBlamePaneInDedicatedTab: (...place) => dedicated(createGitBlameBinding(...place)),
    // The pane of another worktree isn't reused, because work there may be in progress.
    openGitWorktreePaneInDedicatedTab: (...place) =>
      openPane({
        binding: createGitWorktreeBinding(...place),
        placement: { mode: 'dedicated' },
        reuse: { anyOpenPane: true },
      }),
  }
}
