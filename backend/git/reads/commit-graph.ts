import type { GitCommitGraph, GitGraphBranchMode } from '@shared/contract/git.ts'
import { readLog } from '../commits.ts'
import { layOutGraph, sortByDescent } from './graph-lanes.ts'
import { listBranches } from '../refs.ts'
import { findCommit, findCommits, requireRepository } from '../repository.ts'
import { readWorktrees } from '../worktrees/read-worktrees.ts'

export interface ReadCommitGraph {
  cwd: string
  mode: GitGraphBranchMode
  branchRefs: string[]
  limit: number
}

/** Refs that may be the main branch, the most likely one first. */
export const MAIN_REFS = ['refs/remotes/origin/HEAD', 'refs/heads/main', 'refs/heads/master']

/**
 * Returns the commits where the graph starts when the person selected no branches: the current branch, its upstream, the main
 * branch and other worktrees' branches.
 */
async function findUsualStarts(cwd: string): Promise<string[]> {
  const [commits, upstream, worktrees] = await Promise.all([
    findCommits(cwd, ['HEAD', ...MAIN_REFS]),
    findCommit(cwd, '@{upstream}'),
    readWorktrees(cwd),
  ])
  return [...commits, ...(upstream ? [upstream] : []), ...worktrees.map(({ head }) => head)]
}

export async function readCommitGraph(request: ReadCommitGraph): Promise<GitCommitGraph> {
  const { cwd, mode, branchRefs, limit } = request
  const isChosen = mode === 'manual' && branchRefs.length > 0
  const readRows = async () => {
    const starts = isChosen ? await findCommits(cwd, branchRefs) : await findUsualStarts(cwd)
    return layOutGraph(sortByDescent(await readLog(cwd, [...new Set(starts)], limit)))
  }
  const reads = Promise.all([readRows(), listBranches({ cwd })])
  reads.catch(() => {})
  await requireRepository(cwd)
  const [rows, branches] = await reads
  return { rows, branches }
}
