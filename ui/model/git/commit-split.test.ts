/*
 * Checks how a plan's chunks are spread over its commits, and what the entries and the sections
 * then report.
 */
import { expect, test } from 'vitest'
import type { GitCommitSplitPlan, GitCommitSplitSnapshot } from '@shared/contract/commit-split.ts'
import { commitColor, groupCommits, listEntries, listSections } from './commit-split.ts'

const file = (path: string) =>
  ({ path, previousPath: null, kind: 'modified', additions: 9, deletions: 9, binary: false }) as const
const chunk = (id: string, path: string, start: number) => {
  const range = { start, count: 1 }
  const place = { path, previousPath: null, oldRange: range, newRange: range }
  return { id, kind: 'hunk' as const, additions: 1, deletions: 1, ...place }
}
const snapshot: GitCommitSplitSnapshot = {
  snapshotId: 's',
  files: [file('a'), file('b'), file('c')],
  chunks: [chunk('a1', 'a', 1), chunk('a2', 'a', 5), chunk('b1', 'b', 1)],
}
/**
 * `a1` is named by two commits and `unknown` matches no chunk. No commit names `b1`, and file `c`
 * has no chunk at all.
 */
const plan: GitCommitSplitPlan = {
  status: 'ready',
  snapshotId: 's',
  worktreeSnapshotSha: 'x',
  threadId: 't',
  commits: [
    { id: '1', message: 'First\n\nWhy.', chunkIds: ['a1', 'unknown'] },
    { id: '2', message: 'Second', chunkIds: ['a1', 'a2'] },
    { id: '3', message: 'Third', chunkIds: ['unknown'] },
  ],
}

test('each change is shown once, and changes without a commit come last', () => {
  const groups = groupCommits(plan, snapshot)
  const shown = listEntries(plan, groups).map(entry =>
    entry.kind === 'separator'
      ? [entry.label, entry.description]
      : [entry.file.path, entry.file.additions, entry.visibleRanges?.map(({ newRange }) => newRange!.start)],
  )
  // Counts are those of the shown chunks, so `a` has 1 and not the 9 of its file. `c` keeps its 9,
  // as it is listed whole. The third commit has no files and gets no separator.
  expect(shown).toEqual([
    ['1. First', 'Why.'],
    ['a', 1, [1]],
    ['2. Second', undefined],
    ['a', 1, [5]],
    ['Uncommitted', undefined],
    ['b', 1, [1]],
    ['c', 9, undefined],
  ])
  // A section counts the known chunks that its commit names, so the second has 2, with `a1` among
  // them.
  expect(
    listSections(plan, snapshot, groups).map(({ chunkCount, fileCount }) => [fileCount, chunkCount]),
  ).toEqual([
    [1, 1],
    [1, 2],
    [0, 0],
    [2, 1],
  ])
  // Index 32 wraps round to 0, whose hue is the eleventh: 10 × 137.508 − 3 × 360 ≈ 295.1.
  expect([commitColor(0), commitColor(32)]).toEqual(Array(2).fill(expect.stringContaining(' 295.1)')))
})
