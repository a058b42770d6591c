import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'

/** If two kinds are equally frequent in a tab, `dominantPaneKind` takes the first in this order. */
export const paneKindIcons: Record<PaneBindingKind, string> = {
  extension: 'i-lucide-puzzle',
  ai: 'i-lucide-bot',
  automation: 'i-lucide-workflow',
  libraryContent: 'i-lucide-library',
  script: 'i-lucide-terminal',
  shell: 'i-lucide-square-terminal',
  customScript: 'i-lucide-square-terminal',
  gitCommit: 'i-lucide-git-commit-vertical',
  gitCommitDiff: 'i-lucide-git-commit-vertical',
  gitCommitGraph: 'i-lucide-git-graph',
  gitRefDiff: 'i-lucide-git-compare-arrows',
  gitFileHistory: 'i-lucide-history',
  gitBlame: 'i-lucide-scan-text',
  unresolvedBinding: 'i-lucide-circle-help',
  gitWorktree: 'i-lucide-split',
  pullRequest: 'i-lucide-git-pull-request',
  pullRequestDiff: 'i-lucide-file-diff',
  task: 'i-lucide-circle-dot',
  taskBoard: 'i-lucide-square-kanban',
  browser: 'i-lucide-globe',
  artifact: 'i-lucide-file-code',
}

export function getPaneIcon(binding: PaneBinding | null): string {
  return paneKindIcons[binding?.kind ?? 'shell']
}

/** The icon of the most frequent kind of pane in a tab. */
export function dominantPaneKind(root: LayoutNode | null): string {
  const bindings = listLayoutPanes(root).flatMap(({ binding }) => binding ?? [])
  const kinds = (Object.keys(paneKindIcons) as PaneBindingKind[]).map(kind => ({
    kind,
    count: bindings.filter(binding => binding.kind === kind).length,
  }))
  const [first] = kinds.toSorted((a, b) => b.count - a.count)
  return first!.count ? paneKindIcons[first!.kind] : 'i-lucide-panels-top-left'
}
