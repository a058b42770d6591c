import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'

const LABELS: Readonly<Partial<Record<PaneBinding['kind'], string>>> = {
  script: 'Script',
  shell: 'Shell',
  customScript: 'Custom script',
  ai: 'AI',
  gitCommit: 'Git commit',
  gitCommitDiff: 'Git diff',
  gitCommitGraph: 'Git graph',
  automation: 'Automation',
  pullRequest: 'Pull request',
  pullRequestDiff: 'Pull request review',
  task: 'Task',
  taskBoard: 'Task board',
  browser: 'Browser',
  artifact: 'Artifact',
  gitWorktree: 'Git worktree',
}
export function paneTypeLabel(binding: PaneBinding | null): string {
  if (!binding) return 'Empty'
  return LABELS[binding.kind] ?? (binding.kind.startsWith('git') ? 'Git' : 'Pane')
}
