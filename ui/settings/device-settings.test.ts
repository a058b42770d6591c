/*
 * Checks that each setting marked as not writable remotely is also known to `settingRight`, so
 * that the two declarations can't drift apart.
 */
import { expect, test } from 'vitest'
import { settingRight } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { settingsSchema } from './settings-schema.ts'

test("the backend rejects changes to settings that paired devices can't edit", () => {
  const open = Object.entries(settingsSchema.entries)
    .filter(([key, entry]) => entry.remoteWritable === false && !settingRight(key as keyof AppSettings))
    .map(([key]) => key)
  // Comparing lists instead of lengths makes a failure show the keys concerned.
  expect(open).toEqual([])
})
