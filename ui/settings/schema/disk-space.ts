/*
 * Builds the schema entries for disk space warnings and cleanup. Three local builders cover
 * booleans, whole numbers and lists of strings, and each replaces an invalid value with a
 * fallback. Every entry sets `remoteWritable` to false, so a new one written without a builder has
 * to set it too.
 */
import { choice } from '../rules.ts'
import type { SettingsEntries, SettingsSchemaEntry, SettingsSection } from '../schema-engine.ts'
import { normalizeDiskSpaceEcosystems } from '../structured-values.ts'

const section = 'disk-space'
const remoteWritable = false
/**
 * 4294967295, the largest unsigned 32-bit integer. It is both the limit for accepted input and the
 * default maximum.
 */
const MOST = 2 ** 32 - 1

/**
 * `at` lets the notification switches appear in another section while they keep the rules of this
 * group.
 */
const flag = (fallback: boolean, at: SettingsSection = section): SettingsSchemaEntry<boolean> => ({
  default: fallback,
  section: at,
  // Only real booleans count. The string 'false' or the number 0 gives the fallback.
  normalize: raw => (typeof raw === 'boolean' ? raw : fallback),
  remoteWritable,
})
const integer = (fallback: number, min = 0, max = MOST): SettingsSchemaEntry<number> => ({
  default: fallback,
  section,
  // Works in two steps: input that isn't a whole number from 0 to `MOST` gives the fallback, and
  // the rest is moved into the entry's own range. With `integer(5, 1, 60)`, 0 becomes 1 and 90
  // becomes 60, but -3 and 7.5 become 5.
  normalize: raw =>
    typeof raw === 'number' && Number.isInteger(raw) && raw >= 0 && raw <= MOST
      ? Math.min(max, Math.max(min, raw))
      : fallback,
  remoteWritable,
})
const list = (fallback: string[] = []): SettingsSchemaEntry<string[]> => ({
  default: fallback,
  section,
  // One item that isn't a string rejects the whole list in favor of the second argument. An empty
  // list is valid, so the default pattern of `diskSpaceNeverTouch` can be removed.
  normalize: (raw, copy) =>
    Array.isArray(raw) && raw.every(item => typeof item === 'string') ? [...raw] : copy,
  remoteWritable,
})

export const diskSpace = {
  diskSpaceNotifyLow: flag(true, 'notifications'),
  diskSpaceNotifyCritical: flag(true, 'notifications'),
  diskSpaceNotifySweepResults: flag(false, 'notifications'),
  diskSpaceCleanOnFinish: flag(true),
  diskSpaceCleanOnFinishKeepHours: integer(72),
  diskSpaceRemoveFinishedWorktrees: flag(true),
  diskSpaceRemoveFinishedKeepHours: integer(24),
  diskSpaceSweeper: flag(true),
  diskSpaceCheckIntervalMinutes: integer(5, 1, 60),
  diskSpaceSoftPercent: integer(15, 1, 50),
  diskSpaceSoftCapGb: integer(150),
  diskSpaceHardPercent: integer(5, 1, 50),
  diskSpaceHardCapGb: integer(40),
  diskSpaceSoftIdleHours: integer(72),
  diskSpaceHardIdleMinutes: integer(60),
  diskSpaceEcosystems: {
    default: normalizeDiskSpaceEcosystems(null),
    section,
    normalize: normalizeDiskSpaceEcosystems,
    remoteWritable,
  },
  diskSpaceCustomPatterns: list(),
  diskSpaceNeverTouch: list(['**/.env*']),
  diskSpaceExternalAllowlist: list(),
  diskSpaceWarnBelowGb: integer(100),
  diskSpaceSharedCargoTarget: choice(section, ['perProject', 'perTask', 'off'], 'off', { remoteWritable }),
  diskSpaceProjectBuild: flag(true),
  diskSpaceProjectBuildIdleDays: integer(14, 1),
  diskSpaceProjectBuildExcludedKinds: list(),
  diskSpaceProjectBuildExcludedProjects: list(),
  diskSpaceWorktreeCap: flag(false),
  diskSpaceWorktreeCapGb: integer(30),
  diskSpaceReflinkCopy: flag(true),
  diskSpaceRailButton: choice(section, ['always', 'whenLow'], 'whenLow', { remoteWritable }),
} satisfies Partial<SettingsEntries>
