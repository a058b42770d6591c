/*
 * Reads only the newest commit of a folder; an empty history and a failed read both give null.
 */
import type { GitLogCommit } from '@shared/contract/git.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

export const readLastCommit = (cwd: string): Promise<GitLogCommit | null> =>
  invokeBackend('get_git_repo_snapshot', { cwd, limit: 1, includeBranches: false }).then(
    snapshot => snapshot?.recentCommits[0] ?? null,
    () => null,
  )
