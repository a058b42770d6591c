import type { WorktreeCopyPatterns } from '../settings/app-settings.ts'
import type { Command } from './define.ts'

/** Files that are copied to new worktrees although git doesn't track them. */
export interface WorktreeCopyCommands {
  update_git_worktree_copy_pattern_scope: Command<
    {
      value: WorktreeCopyPatterns
      scope: { kind: 'allProjects' } | { kind: 'project'; projectId: string }
      patterns: string[]
    },
    WorktreeCopyPatterns
  >
  normalize_git_worktree_copy_patterns: Command<{ value: WorktreeCopyPatterns }, WorktreeCopyPatterns>
  get_effective_git_worktree_copy_patterns: Command<
    { value: WorktreeCopyPatterns; projectId: string },
    string[]
  >
  preview_git_worktree_copy_patterns: Command<
    { cwd: string; patterns: string[] },
    /**
     * `total` counts all files that would be copied, because the list has a limit. `unignored` lists files that match the patterns,
     * but aren't copied, because git doesn't ignore them.
     */
    { files: { path: string; kind: 'file' | 'symlink' }[]; total: number; unignored: string[] }
  >
}
