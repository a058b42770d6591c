import { mayDeviceChange, mayDeviceSee } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expandHome } from '@system/places.ts'

type Settings = Partial<AppSettings>

/** Removes programs and their secrets from the settings, for devices that may not run commands. */
export function hideFromDevices<T extends Settings>(settings: T): T {
  // Devices name the folder in their commands, where "~" has no meaning.
  const opened = settings.remoteControlBaseDirectory
  const whole = { ...settings, ...(opened && { remoteControlBaseDirectory: expandHome(opened) }) }
  const seen = Object.entries(whole).filter(([key]) =>
    mayDeviceSee(key as keyof AppSettings, settings.remoteControlPermissions),
  )
  return Object.fromEntries(seen) as T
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
