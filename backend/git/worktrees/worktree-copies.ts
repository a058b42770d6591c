import type { Handlers } from '../../service.ts'
import { effectiveCopyPatterns, normalizeCopyPatterns, readCopyPatterns } from './copy-patterns.ts'
import { gitClient } from '../git-client.ts'

export const worktreeCopyHandlers: Handlers = {
  update_git_worktree_copy_pattern_scope({ value, scope, patterns }) {
    const { allProjects, projectOverrides } = normalizeCopyPatterns(value)
    return normalizeCopyPatterns(
      scope.kind === 'allProjects'
        ? { allProjects: patterns, projectOverrides }
        : { allProjects, projectOverrides: { ...projectOverrides, [scope.projectId]: patterns } },
    )
  },
  normalize_git_worktree_copy_patterns: ({ value }) => normalizeCopyPatterns(value),
  get_effective_git_worktree_copy_patterns: ({ value, projectId }) => effectiveCopyPatterns(value, projectId),
  preview_git_worktree_copy_patterns: ({ cwd, patterns }) =>
    gitClient.run('previewCopies', { cwd, patterns: readCopyPatterns(patterns) }),
}
