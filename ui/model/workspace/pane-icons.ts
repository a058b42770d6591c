/*
 * Chooses the icon of a pane by the kind of its binding, and the icon of a tab by the kinds of all
 * its panes. Both go through the same table, so a tab looks like its most frequent kind of pane.
 * Panes without a binding have an icon of their own but no say in that of the tab.
 */
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'

/**
 * The record type makes a binding kind without an icon a type error.
 */
const ICONS: Record<PaneBindingKind, string> = {
  script: 'i-lucide-square-play',
  shell: 'i-lucide-terminal',
  customScript: 'i-lucide-square-terminal',
  ai: 'i-lucide-sparkles',
  gitCommit: 'i-lucide-git-commit-vertical',
  gitCommitDiff: 'i-lucide-file-diff',
  gitCommitGraph: 'i-lucide-git-branch',
  gitRefDiff: 'i-lucide-git-compare',
  gitFileHistory: 'i-lucide-history',
  gitBlame: 'i-lucide-user-search',
  gitWorktree: 'i-lucide-folder-git-2',
  automation: 'i-lucide-workflow',
  libraryContent: 'i-lucide-library',
  pullRequest: 'i-lucide-git-pull-request',
  pullRequestDiff: 'i-lucide-git-pull-request',
  task: 'i-lucide-circle-dot',
  taskBoard: 'i-lucide-square-kanban',
  browser: 'i-lucide-globe',
  artifact: 'i-lucide-file-text',
  extension: 'i-lucide-puzzle',
  unresolvedBinding: 'i-lucide-circle-help',
}

export function getPaneIcon(binding: PaneBinding | null): string {
  return binding ? ICONS[binding.kind] : 'i-lucide-square-dashed'
}

/** Of two kinds that are there equally often, the one that stands first says more of a tab. */
const TELLING: readonly PaneBindingKind[] = [
  'extension',
  'ai',
  'automation',
  'libraryContent',
  'script',
  'shell',
  'customScript',
]

/** The icon of the kind that most panes of a tab have. */
export function dominantPaneIcon(root: LayoutNode | null): string {
  const bindings = listLayoutPanes(root).flatMap(({ binding }) => binding ?? [])
  const rank = ({ kind }: PaneBinding) => {
    const position = TELLING.indexOf(kind)
    const count = bindings.filter(other => other.kind === kind).length
    // The count outweighs the position, which takes off at most 7: two shells give 200 - 5 = 195,
    // one extension 100 - 0 = 100. Unlisted kinds share the last position, so with one pane each a
    // shell's 95 beats a browser's 93.
    return count * 100 - (position < 0 ? TELLING.length : position)
  }
  // The sort is stable, so of equal ranks the pane listed first wins.
  const [first] = bindings.toSorted((a, b) => rank(b) - rank(a))
  return first ? getPaneIcon(first) : 'i-lucide-panels-top-left'
}
