import { isPermissionGranted } from '@shared/remote-control/permissions.ts'
import { mayDeviceChange, PROGRAM_SETTINGS } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'

type Settings = Partial<AppSettings>

/** Removes programs and their secrets from the settings, for devices that may not run commands. */
export function hideFromDevices<T extends Settings>(settings: T): T {
  if (isPermissionGranted(settings.remoteControlPermissions, 'allowTerminals')) return settings
  const shown = { ...settings }
  for (const key of PROGRAM_SETTINGS) delete shown[key]
  return shown
}

/** Takes over settings that a device has sent. Those that it may not change stay as they are. */
export function mergeFromDevice(stored: Settings, sent: Settings): Settings {
  const granted = stored.remoteControlPermissions
  const isKept = (key: string) => !mayDeviceChange(key as keyof AppSettings, granted)
  return Object.fromEntries([
    ...Object.entries(sent).filter(([key]) => !isKept(key)),
    ...Object.entries(stored).filter(([key]) => isKept(key)),
  ]) as Settings
}
