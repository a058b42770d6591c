/*
 * Checks the disk totals for an active and a finished worktree, and that they agree with the idle
 * selection made from the same report.
 */
import { expect, test } from 'vitest'
import type { DiskReport } from '@shared/contract/disk-space.ts'
import { idleSelections } from './idle-selection.ts'
import { diskUsageTotals } from './volume-bar.ts'

test('the reclaimable total equals the preselected items, with only the build output of active worktrees', () => {
  const item = (id: string, kind: string, uniqueBytes: number) => ({
    id,
    kind,
    uniqueBytes,
    ecosystem: 'node',
  })
  const worktree = (path: string, kind: string) => ({
    path,
    projectName: 'shop',
    lifecycle: { kind },
    worktreeBytes: 100,
    items: [item(`${path}/all`, 'wholeWorktree', 100), item(`${path}/build`, 'buildOutput', 40)],
  })
  const report = {
    worktrees: [worktree('/a', 'active'), worktree('/b', 'finished')],
  } as unknown as DiskReport
  const keep = { paths: {} } as never
  const totals = diskUsageTotals(report, new Map(), keep)
  // The active worktree frees only its 40 bytes of build output and keeps 60. The finished one
  // frees 100, not 140, because its build output isn't counted on top of the whole worktree.
  expect(totals).toEqual({ managed: 200, reclaimable: 140, inUse: 0, kept: 60 })
  expect(idleSelections(report, new Map(), keep).all.bytes).toBe(totals.reclaimable)
})
