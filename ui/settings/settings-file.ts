import { mayDeviceSee } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { type SettingsKey, type SettingsSchemaEntry, settingsForSubmit } from './schema-engine.ts'
import { settingsSchema } from './settings-schema.ts'

export const SETTINGS_FILE_FORMAT = 'orvo-settings'
export const SETTINGS_FILE_NAME = 'orvo-settings.json'
export const SETTINGS_FILE_VERSION = 2

export interface SettingsFile {
  format: typeof SETTINGS_FILE_FORMAT
  version: number
  exportedAt: string
  appVersion: string
  settings: Partial<AppSettings>
}

/**
 * Creates the file for exporting the settings. It never contains secrets, nor what this device doesn't get to see. Settings that
 * only make sense on this computer are included if requested.
 */
export function buildSettingsFile(
  settings: AppSettings,
  {
    appVersion,
    includeMachine,
    isRemoteControlClient,
    now,
  }: { includeMachine: boolean; isRemoteControlClient: boolean; appVersion: string; now: Date },
): SettingsFile {
  const values = settingsForSubmit(settingsSchema, settings)
  const entries = Object.entries(settingsSchema.entries) as [SettingsKey, SettingsSchemaEntry<unknown>][]
  const kept = entries.flatMap(([key, { exportValue, portability }]) => {
    if (portability === 'machine' && !includeMachine) return []
    if (isRemoteControlClient && !mayDeviceSee(key, settings.remoteControlPermissions)) return []
    if (exportValue) return [[key, exportValue(values[key])] as const]
    return portability === 'secret' ? [] : [[key, values[key]] as const]
  })
  return {
    format: SETTINGS_FILE_FORMAT,
    version: SETTINGS_FILE_VERSION,
    exportedAt: now.toISOString(),
    appVersion,
    settings: Object.fromEntries(kept) as Partial<AppSettings>,
  }
}
export function serializeSettingsFile(file: SettingsFile): string {
  return `${JSON.stringify(file, null, 2)}\n`
}
