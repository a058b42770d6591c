import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getShellLocationKey } from '@shared/workspace/runtime-keys.ts'

/** One row of one panel of the explorer. */
export interface ExplorerRowRef {
  panel: ExplorerTreeId
  rowId: string
}

/** The row that stands for what a pane shows. */
export function explorerRowForBinding(binding: PaneBinding | null): ExplorerRowRef | null {
  switch (binding?.kind) {
    case 'script':
      return { panel: 'scripts', rowId: binding.scriptId }
    case 'shell':
      return { panel: 'scripts', rowId: getShellLocationKey(binding) }
    case 'ai':
      return binding.threadId ? { panel: 'ai', rowId: binding.threadId } : null
    case 'gitCommit':
      return { panel: 'git', rowId: binding.projectId }
    case 'gitCommitDiff':
      return { panel: 'git', rowId: `${binding.projectId}:commits:${binding.commitSha}` }
    case 'gitCommitGraph':
      return { panel: 'git', rowId: `${binding.projectId}:commits` }
    case 'gitWorktree':
      return { panel: 'git', rowId: `${binding.projectId}:worktrees:${binding.worktreePath}` }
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
      return { panel: 'pullRequests', rowId: `${binding.projectId}:pr:${binding.number}` }
    default:
      return null
  }
}
