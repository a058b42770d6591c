import { existsSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { DiskTier } from '@shared/contract/disk-space.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'

const GB = 1024 ** 3
/** Values of settings that were never saved. The page uses the same. */
const DEFAULTS = {
  diskSpaceSoftPercent: 15,
  diskSpaceSoftCapGb: 150,
  diskSpaceHardPercent: 5,
  diskSpaceHardCapGb: 40,
}

export interface FreeSpace {
  tier: DiskTier
  freeBytes: number
  totalBytes: number
  softBytes: number
  hardBytes: number
}

/** Reads how much space is free on a folder's disk. The folder needn't exist yet. */
export async function readFreeSpace(folder: string, settings: Partial<AppSettings>): Promise<FreeSpace> {
  let place = folder
  while (!existsSync(place) && dirname(place) !== place) place = dirname(place)
  const { bavail, blocks, bsize } = await statfs(place)
  const [freeBytes, totalBytes] = [bavail * bsize, blocks * bsize]
  const limits = { ...DEFAULTS, ...settings }
  const limit = (percent: number, capGb: number) => Math.min((totalBytes * percent) / 100, capGb * GB)
  const softBytes = limit(limits.diskSpaceSoftPercent, limits.diskSpaceSoftCapGb)
  const hardBytes = limit(limits.diskSpaceHardPercent, limits.diskSpaceHardCapGb)
  const tier = freeBytes < hardBytes ? 'hard' : freeBytes < softBytes ? 'soft' : 'ok'
  return { tier, freeBytes, totalBytes, softBytes, hardBytes }
}

/** An error that begins with this makes the page ask the person if they want to go on. */
export const DISK_IS_FULL = 'disk-space-hard:'
/**
 * Throws if the disk is nearly full, so that no worktree is created. Doesn't throw if the person has agreed. The same is true if
 * they don't want Orvo to watch the disk, because they wouldn't be asked then.
 */
export async function requireSpace(
  folder: string,
  settings: Partial<AppSettings>,
  allowLowDisk = false,
): Promise<void> {
  if (allowLowDisk || !settings.diskSpaceUi) return
  const { tier, freeBytes } = await readFreeSpace(folder, settings)
  if (tier === 'hard')
    throw new Error(
      `${DISK_IS_FULL}Only ${(freeBytes / GB).toFixed(1)} GB are free. Free some space before a new worktree is made.`,
    )
}
