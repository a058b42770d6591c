/*
 * Tests the dialog that guards the creation of worktrees, with a fake reader of the free space and
 * a fake `create`. Each test starts a creation, waits until a warning is pending, answers or
 * cancels it, and then checks the result and the number of calls.
 */
import type { DiskPreflight } from '@shared/contract/disk-space.ts'
import { expect, test, vi } from 'vitest'
import { createAppState } from '../app/state.ts'
import { plainDecision, runWithWorktreeSpaceCheck, worktreeSpaceCheckFor } from './worktree-space-check.ts'

/**
 * Every tier but 'ok' counts as below the warning level, so 'soft' and 'hard' both open the
 * dialog.
 */
const disk = (tier: DiskPreflight['tier']): DiskPreflight => ({
  tier,
  belowWarn: tier !== 'ok',
  freeBytes: 1,
  reclaimableBytes: 0,
  runningTasks: 0,
  cargoProject: false,
  itemIds: [],
})
/**
 * The check must be requested here first. It is stored per state, so runWithWorktreeSpaceCheck
 * later finds this one with its fake reader instead of creating one that asks the backend.
 */
function setup(tier: DiskPreflight['tier']) {
  const state = createAppState()
  // Both are needed: without them the check is disabled and lets each creation pass without a
  // dialog.
  state.ready = state.settings.diskSpaceUi = true
  const check = worktreeSpaceCheckFor(state, async () => disk(tier))
  const create = vi.fn(async (_allowance: { allowLowDisk?: true }) => 'made')
  return { state, check, create, run: () => runWithWorktreeSpaceCheck(state, 'shop', create) }
}
const startAnyway = { ...plainDecision(true), allowLowDisk: true }

test('a worktree is created at once if there is space; on a full disk, only after the person accepts', async () => {
  const roomy = setup('ok')
  await expect(roomy.run()).resolves.toBe('made')

  const full = setup('hard')
  const made = full.run()
  // The free space is read asynchronously, so the warning isn't there yet when run() returns.
  await expect.poll(() => full.check.pending.value).toBeTruthy()
  expect(full.create).not.toHaveBeenCalled()
  full.check.respond(startAnyway)
  await expect(made).resolves.toBe('made')
  expect(full.create).toHaveBeenCalledWith({ allowLowDisk: true })

  const refused = full.run()
  await expect.poll(() => full.check.pending.value).toBeTruthy()
  full.check.respond(plainDecision(false))
  await expect(refused).rejects.toThrow('Worktree creation cancelled')
  // The count is still 1 from the accepted creation, so the refused one never reached `create`.
  expect(full.create).toHaveBeenCalledTimes(1)
})

test('if the disk fills up before the worktree is created, the warning opens once; a second refusal rejects', async () => {
  const { check, create, run } = setup('ok')
  // The free space reads as 'ok', so the first attempt calls `create` without asking. Its error
  // has the prefix of a hard refusal, which forces the dialog for the second attempt. That one
  // fails as well and isn't repeated, which makes two calls.
  create.mockRejectedValue(new Error('disk-space-hard:Only 1 GB is free.'))
  const made = run()
  await expect.poll(() => check.pending.value).toBeTruthy()
  check.respond(startAnyway)
  await expect(made).rejects.toThrow(/^Only 1 GB is free/)
  expect(create).toHaveBeenCalledTimes(2)
})

test('warnings are cancelled when the disk space feature is switched off', async () => {
  const { check, create, run, state } = setup('soft')
  const made = [run(), run()]
  await expect.poll(() => check.pending.value).toBeTruthy()
  // Switching the setting off cancels both creations, including the one whose warning isn't the
  // pending one.
  state.settings.diskSpaceUi = false
  for (const one of made) await expect(one).rejects.toThrow('Worktree creation cancelled')
  expect(check.pending.value).toBeNull()
  // With the feature off, the creation passes without a dialog. It accounts for the single call,
  // as the cancelled ones made none.
  await expect(run()).resolves.toBe('made')
  expect(create).toHaveBeenCalledTimes(1)
})
