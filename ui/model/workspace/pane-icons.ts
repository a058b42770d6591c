import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'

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
