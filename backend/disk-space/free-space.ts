import { existsSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { DiskTier } from '@shared/contract/disk-space.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'

const GB = 1024 ** 3
/** The page's defaults for settings that were never saved. */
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

/** The free space on the disk of a folder, which needn't exist yet. */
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

/** Prefix of the error after which the page asks the person whether to go on. */
export const DISK_IS_FULL = 'disk-space-hard:'
/**
 * Refuses a new worktree on a nearly full disk, unless the person agreed. With disk monitoring off it never refuses, because the
 * person wouldn't be asked.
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
