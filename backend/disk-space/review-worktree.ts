/*
 * Gathers what a person needs to decide whether a worktree can be deleted, and sums it up in a
 * verdict. Unsaved work and commits that haven't arrived in the target branch decide it; the other
 * figures are for display. Lists are cut to `SHOWN`, while totals count everything.
 */
import type { DiskWorktreeReview } from '@shared/contract/disk-space.ts'
import { requireCommit } from '../git/repository.ts'
import { runGit } from '../git/run-git.ts'
import { findArrival } from '../git/worktrees/arrival.ts'
import { describeUnsavedWork, findUnsavedWork } from '../git/worktrees/unsaved-work.ts'

const SHOWN = 20

export interface WorktreeToReview {
  cwd: string
  path: string
  targetBranch: string | null
}
export async function reviewWorktree({
  cwd,
  path,
  targetBranch,
}: WorktreeToReview): Promise<DiskWorktreeReview> {
  const unsaved = await findUnsavedWork({ cwd, path, targetBranch })
  const status = await runGit(path, ['status', '--porcelain', '-z', '--untracked-files=all', '--no-renames'])
  // Cuts the two status letters and the space: "?? a.txt" gives "a.txt". Renames are off because
  // they would add a second path without these letters.
  const files = status.split('\0').flatMap(entry => entry.slice(3) || [])
  const target = targetBranch && `refs/heads/${targetBranch}`
  const count = (range: string) =>
    runGit(path, ['rev-list', '--count', range, '--']).then(Number, () => undefined)
  const [ahead, behind] = target ? [await count(`${target}..HEAD`), await count(`HEAD..${target}`)] : []
  // Without its target branch, the worktree counts as not merged.
  const head = ahead === undefined ? null : await requireCommit(path, 'HEAD')
  const left = head && (await findArrival({ cwd, head, target: targetBranch })).left
  const listed = left ? left.slice(0, SHOWN) : []
  // Without commits to name, `git log` would show HEAD, so it isn't called.
  const log = listed.length
    ? await runGit(path, ['log', '--no-walk=unsorted', '--format=%H%x00%s', ...listed, '--'])
    : ''
  const unmergedCommits = log
    .split('\n')
    .filter(Boolean)
    .map(line => {
      const [sha = '', subject = ''] = line.split('\0')
      return { sha, subject }
    })
  const reasons = describeUnsavedWork(unsaved)
  // An unknown `left` (null) isn't merged either. An empty one gives `safe` without reasons and
  // `mergedDirty` with some; two commits left give `unmerged`.
  const isMerged = left?.length === 0
  return {
    verdict: reasons.length || !isMerged ? (isMerged ? 'mergedDirty' : 'unmerged') : 'safe',
    reasons: reasons.map(reason => `It holds ${reason}`),
    ...(targetBranch && { targetBranch }),
    ...(ahead !== undefined && { ahead }),
    ...(behind !== undefined && { behind }),
    unmergedCommits,
    unmergedTotal: left?.length ?? 0,
    uncommittedFiles: files.slice(0, SHOWN),
    uncommittedTotal: files.length,
  }
}
