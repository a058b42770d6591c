import type { GitRepoSnapshot } from '@shared/contract/git.ts'
import { requireNotBare } from '../bare-repository.ts'
import { readRecentCommits } from '../commits.ts'
import { listBranches } from '../refs.ts'
import { findRepository } from '../repository.ts'
import { readGitStatus, summarize } from '../worktrees/worktree-changes.ts'

export interface ReadRepoSnapshot {
  cwd: string
  limit: number
  includeCommits?: boolean
  includeBranches?: boolean
}

/** Describes the repository that contains a folder: its status, commits and branches. Null outside of a repository. */
export async function readRepoSnapshot(request: ReadRepoSnapshot): Promise<GitRepoSnapshot | null> {
  const { cwd, limit, includeCommits = true, includeBranches = true } = request
  const reads = Promise.all([
    readGitStatus({ root: cwd }, 'all'),
    includeCommits ? readRecentCommits(cwd, limit) : [],
    includeBranches ? listBranches({ cwd }) : undefined,
  ])
  reads.catch(() => {})
  const repository = await findRepository(cwd)
  if (!repository) {
    await requireNotBare(cwd)
    return null
  }
  const [status, recentCommits, branches] = await reads
  const summary = await summarize(repository, status)
  return { summary, recentCommits, ...(branches && { branches }) }
}
