/*
 * Turns a request for the commit graph into laid-out rows and the list of branches. Names of
 * branches or usual starting points are resolved to commits, the log is read from these with the
 * given limit, and the commits are sorted before they are put into lanes.
 */
import type { GitCommitGraph, GitGraphBranchMode } from '@shared/contract/git.ts'
import { readLog } from './commits.ts'
import { layOutGraph, sortByDescent } from './graph-lanes.ts'
import { listBranches } from './refs.ts'
import { findCommit, requireRepository } from './repository.ts'
import { runGit } from './run-git.ts'
import { parseWorktrees } from './worktrees.ts'

export interface ReadCommitGraph {
  cwd: string
  mode: GitGraphBranchMode
  branchRefs: string[]
  limit: number
}

/** What a person works on: the current branch, what it follows, the main branch, and what other checkouts hold. */
async function findUsualStarts(cwd: string): Promise<string[]> {
  const worktrees = parseWorktrees(await runGit(cwd, ['worktree', 'list', '--porcelain', '-z']))
  const mains = ['refs/remotes/origin/HEAD', 'refs/heads/main', 'refs/heads/master']
  return ['HEAD', '@{upstream}', ...mains, ...worktrees.map(({ head }) => head)]
}

export async function readCommitGraph(request: ReadCommitGraph): Promise<GitCommitGraph> {
  const { cwd, mode, branchRefs, limit } = request
  await requireRepository(cwd)
  // Manual mode without chosen branches falls back to the usual starts, as the other mode values
  // do.
  const chosen = mode === 'manual' ? branchRefs : []
  const names = chosen.length ? chosen : await findUsualStarts(cwd)
  const [starts, branches] = await Promise.all([
    Promise.all(names.map(name => findCommit(cwd, name))),
    listBranches({ cwd }),
  ])
  // Names that resolve to no commit are dropped, and a commit with several names counts once:
  // `HEAD` and `refs/heads/main` on the same commit give one start.
  const known = [...new Set(starts.flatMap(sha => sha ?? []))]
  const commits = await readLog(cwd, known, limit)
  return { rows: layOutGraph(sortByDescent(commits)), branches }
}
