import { findStackOfPane, findLeaf, listPaneRects } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode, PaneRect } from '@shared/workspace/layout-types.ts'
import type { PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'

export const paneKindLabels: Readonly<Partial<Record<PaneBindingKind, string>>> = {
  script: 'Script',
  shell: 'Terminal',
  customScript: 'Script',
  ai: 'AI thread',
  gitCommit: 'Git changes',
  gitCommitGraph: 'Commit graph',
  gitCommitDiff: 'Commit diff',
  gitRefDiff: 'Branch diff',
  gitFileHistory: 'File history',
  gitBlame: 'Blame',
  gitWorktree: 'Worktree',
  automation: 'Automation',
  libraryContent: 'Library',
  pullRequest: 'Pull request',
  pullRequestDiff: 'Pull request review',
  task: 'Task',
  taskBoard: 'Task board',
  browser: 'Browser',
  artifact: 'Artifact',
  extension: 'Extension',
}

export interface ThumbnailRect extends Pick<PaneRect, 'left' | 'top' | 'right' | 'bottom'> {
  /** The visible pane's kind, then those of the other panes in its stack. */
  kinds: PaneBindingKind[]
}
export function layoutThumbnailRects(root: LayoutNode | null): ThumbnailRect[] {
  return listPaneRects(root).map(({ paneId, left, top, right, bottom }) => {
    const shown = findLeaf(root, paneId)!
    const behind = findStackOfPane(root, paneId)?.panes.filter(({ id }) => id !== paneId) ?? []
    const kinds = [shown, ...behind].flatMap(({ binding }) => binding?.kind ?? [])
    return { left, top, right, bottom, kinds }
  })
}
