import type { DiskItem, DiskStatus, DiskTier, DiskWorktree } from '@shared/contract/disk-space.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { afterEach, expect, test } from 'vitest'
import type { Backend } from '../service.ts'
import type { DiskCleanup, FindObjection } from './disk-cleanup.ts'
import type { DiskScan } from './disk-scan.ts'
import { DiskSweeper } from './disk-sweeper.ts'

const LOST = { reason: 'Unlisted packages', consequence: 'They are lost.' }
const HOUR = 3_600_000
const GB = 1024 ** 3
const ago = (hours: number) => Date.now() - hours * HOUR
/**
 * An id that ends in `whole` stands for the worktree itself, any other for build output. The
 * default age of 100 hours is past each waiting time in the sweeper's defaults (24 and 72 hours,
 * 60 minutes), so a row only states an age if the folder is to be too fresh.
 */
const item = (id: string, change: Partial<DiskItem> = {}): DiskItem => ({
  id,
  kind: id.endsWith('whole') ? 'wholeWorktree' : 'buildOutput',
  relativePath: id,
  ecosystem: id.endsWith('whole') ? 'worktree' : 'node',
  uniqueBytes: 20 * GB,
  apparentBytes: 0,
  newestMtimeMs: ago(100),
  unsavedWork: false,
  mergedDirty: false,
  approximate: false,
  ...change,
})
/**
 * Without `finishedHours` the work counts as still going on.
 */
const worktree = (path: string, items: DiskItem[], finishedHours?: number): DiskWorktree => ({
  path,
  projectId: 'p',
  projectName: 'p',
  branch: path,
  owner: { kind: 'none' },
  lifecycle:
    finishedHours === undefined ? { kind: 'active' } : { kind: 'finished', sinceMs: ago(finishedHours) },
  items,
})

let sweeper: DiskSweeper
// Each sweeper starts an interval in its constructor, which has to be cleared.
afterEach(() => sweeper.close())

interface Case {
  settings?: Partial<AppSettings>
  tier?: DiskTier
  postponed?: boolean
  /**
   * Makes `isMerged` answer no, so a finished worktree stays and only its output can go.
   */
  unmerged?: boolean
  /** True if the task was opened again after the scan. */
  reopened?: boolean
  worktrees: DiskWorktree[]
  /**
   * Ids in the order in which they are to be deleted.
   */
  gone: string[]
}
/**
 * Work that ended `hours` ago. With 30, the worktree is past its 24 hours and goes as a whole, so
 * its output isn't listed separately. With 3, neither limit is reached.
 */
const done = (hours: number, change?: Partial<DiskItem>) => [
  worktree('done', [item('done/out'), item('done/whole', change)], hours),
]
/**
 * Unfinished work with old output. Only the trigger for a full disk skips the question whether the
 * work is finished.
 */
const idle = [worktree('idle', [item('idle/out'), item('idle/whole')])]
/**
 * Turns off both rules for finished work, so that what goes can only come from the sweep for low
 * space.
 */
const soft = { diskSpaceCleanOnFinish: false, diskSpaceRemoveFinishedWorktrees: false }
test.each<[string, Case]>([
  [
    'nothing while the disk is not watched',
    { settings: { diskSpaceUi: false }, worktrees: done(99), gone: [] },
  ],
  ['nothing of work that has just ended', { worktrees: done(3), gone: [] }],
  ['a finished worktree after its time', { worktrees: done(30), gone: ['done/whole'] }],
  [
    'only the output of one that holds unsaved work',
    { worktrees: done(99, { unsavedWork: true }), gone: ['done/out'] },
  ],
  ['only the output of one that is not merged', { unmerged: true, worktrees: done(99), gone: ['done/out'] }],
  ['nothing of a task that was taken up again', { reopened: true, worktrees: done(99), gone: [] }],
  [
    'nothing that was built anew in a finished worktree',
    { worktrees: [worktree('again', [item('again/out', { newestMtimeMs: ago(1) })], 99)], gone: [] },
  ],
  [
    'only the kinds that the person chose',
    {
      settings: { diskSpaceEcosystems: { node: false, worktree: true } },
      worktrees: done(99, { unsavedWork: true }),
      gone: [],
    },
  ],
  [
    'no packages that the person may have installed by hand, and no worktree around them',
    {
      worktrees: [
        worktree(
          'done',
          [item('done/venv', { sensitivity: LOST }), item('done/out'), item('done/whole')],
          99,
        ),
      ],
      gone: ['done/out'],
    },
  ],
  ['nothing that is kept', { worktrees: [{ ...done(99)[0]!, path: 'kept' }], gone: [] }],
  ['nothing that somebody uses', { worktrees: [worktree('busy', [item('busy')], 99)], gone: [] }],
  ['nothing of unfinished work on a disk with room', { worktrees: idle, gone: [] }],
  ['nothing of unfinished work on a disk that runs low', { tier: 'soft', worktrees: idle, gone: [] }],
  ['idle output of any work on a disk that is full', { tier: 'hard', worktrees: idle, gone: ['idle/out'] }],
  [
    'nothing on a full disk when the person wants no sweeps',
    {
      tier: 'hard',
      settings: { diskSpaceSweeper: false },
      worktrees: idle,
      gone: [],
    },
  ],
  [
    'nothing when the person skips this sweep',
    { tier: 'hard', postponed: true, worktrees: [...idle, ...done(99)], gone: [] },
  ],
  [
    'idle output of finished work on a disk that runs low',
    {
      tier: 'soft',
      settings: soft,
      worktrees: [...done(90), ...idle],
      gone: ['done/out'],
    },
  ],
  [
    'the oldest output of a worktree that built too much',
    {
      settings: { diskSpaceWorktreeCap: true },
      worktrees: [
        worktree('big', [
          item('new', { newestMtimeMs: ago(2) }),
          item('old'),
          item('now', { newestMtimeMs: ago(0) }),
        ]),
      ],
      gone: ['old', 'new'],
    },
  ],
])(
  'a sweep removes %s',
  async (_, { gone, postponed, reopened, settings, tier = 'ok', unmerged, worktrees }) => {
    // A sweep may make several plans, one after the other. Each replaces the one before.
    let planned: string[] = []
    const taken: string[] = []
    // A row's settings come last, so that it can turn off even `diskSpaceUi`, without which the
    // sweeper does nothing.
    const stored = { diskSpaceUi: true, ...settings }
    const backend = { emit() {}, database: { documents: { get: () => stored } } } as unknown as Backend
    // The report is dated now. An old one would make the sweep call `scan`, which this object
    // doesn't have.
    const scan = {
      report: { scannedAtMs: Date.now(), worktrees },
      keep: { version: 1, paths: { kept: true } },
      inUse: new Map([['busy', { kind: 'process', name: 'x', pid: 1 }]]),
      listInUse: async () => [],
    } as unknown as DiskScan
    const cleanup = {
      // No action is a `skip`, because the sweeper doesn't call `run` for a plan that only skips.
      async plan(ids: string[]) {
        planned = ids
        return { id: 'plan', actions: ids.map(path => ({ kind: 'removeOutput', path })) }
      },
      async run(_plan: string, _trigger: string, findObjection: FindObjection) {
        for (const id of planned) {
          const own = worktrees.find(({ items }) => items.some(known => known.id === id))!
          // For `removeWorktree` the sweeper asks again if the work is merged.
          const kind = id.endsWith('whole') ? 'removeWorktree' : 'removeOutput'
          const step = { action: { kind, path: id, bytes: 0 }, worktree: own, relativePath: id } as const
          if (!(await findObjection(step))) taken.push(id)
        }
      },
    } as unknown as DiskCleanup
    const readStatus = async () => ({ tier }) as DiskStatus
    // The report of a reopened task still says that it is finished, so its folders are planned,
    // and only this answer keeps them.
    const [isFinished, isMerged] = [async () => !reopened, async () => !unmerged]
    sweeper = new DiskSweeper(backend, scan, cleanup, readStatus, isFinished, isMerged)
    // Has to come before the sweep, which then ends after reading the status.
    if (postponed) sweeper.postpone(60)
    await sweeper.sweep()
    // The order counts too. With a cap of 30 GB, three outputs of 20 GB are 30 GB over: `old` goes
    // first and leaves 10 GB, so `new` goes as well, while `now` isn't idle yet.
    expect(taken).toEqual(gone)
  },
)
