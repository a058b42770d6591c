/*
 * Finds the explorer row that belongs to what a pane shows. The ids are built from the binding
 * alone, apart from a commit pane, which also needs the projects to tell a worktree from the main
 * folder. Some ids come from helpers and others are written out here; either way, they have to
 * match the row ids of the tree named in `panel`.
 */
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { type PullRequestId, pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getShellLocationKey } from '@shared/workspace/runtime-keys.ts'
import { branchRowId, worktreeRowId } from './git-tree.ts'

export interface ExplorerRowRef {
  panel: ExplorerTreeId
  rowId: string
}

/** The id by which other code refers to a pull request's row. Node ids also contain the list. */
export const pullRequestTreeNodeId = (projectId: string, pullId: PullRequestId): string =>
  `${projectId}:pr:${pullId}`

/** The explorer row for a pane's content. `projects` are needed to recognize a worktree's folder. */
export function explorerRowForBinding(
  binding: PaneBinding | null,
  projects: readonly Pick<Project, 'id' | 'path'>[] = [],
): ExplorerRowRef | null {
  switch (binding?.kind) {
    case 'script':
      return { panel: 'scripts', rowId: binding.scriptId }
    case 'shell':
      return { panel: 'scripts', rowId: getShellLocationKey(binding) }
    case 'ai':
      // Without a thread id, there is no row to point to.
      return binding.threadId ? { panel: 'ai', rowId: binding.threadId } : null
    case 'gitCommit': {
      const { cwd, projectId } = binding
      // A worktree has a `cwd` other than its project's path. If the project isn't in `projects`,
      // which is empty by default, the result is the project's own row.
      const isInWorktree = projects.some(({ id, path }) => id === projectId && path !== cwd)
      return { panel: 'git', rowId: isInWorktree ? worktreeRowId(projectId, cwd) : projectId }
    }
    case 'gitCommitDiff':
      return { panel: 'git', rowId: `${binding.projectId}:commits:${binding.commitSha}` }
    case 'gitCommitGraph': {
      const { branchMode, branchRefs, projectId } = binding
      // Exactly one branch picked in manual mode leads to that branch's row; none, several or
      // another mode lead to the row for commits.
      const [ref, other] = branchMode === 'manual' ? branchRefs : []
      return { panel: 'git', rowId: ref && !other ? branchRowId(projectId, ref) : `${projectId}:commits` }
    }
    case 'gitWorktree':
      return { panel: 'git', rowId: worktreeRowId(binding.projectId, binding.worktreePath) }
    case 'automation':
      return { panel: 'automations', rowId: binding.automationId }
    case 'libraryContent': {
      const { projectId, filter } = binding
      const list = filter.type === 'screenshot' ? 'screenshots' : `artifact:${filter.type}`
      return { panel: 'library', rowId: `library:${projectId ?? 'none'}:${list}` }
    }
    case 'artifact':
      return { panel: 'library', rowId: `library:artifact:${binding.artifactId}` }
    case 'pullRequest':
    case 'pullRequestDiff':
      return {
        panel: 'pullRequests',
        rowId: pullRequestTreeNodeId(binding.projectId, pullRequestId(binding)),
      }
    default:
      return null
  }
}
