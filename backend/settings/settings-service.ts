import type { AppSettings } from '@shared/settings/app-settings.ts'
import { mergeSettings } from '@shared/settings/merge-settings.ts'
import { OWN_WINDOW } from '../clients.ts'
import type { Backend, Service } from '../service.ts'
import type { Documents } from '../storage/documents.ts'
import { setLaunchAtLogin } from './launch-at-login.ts'
import { hideFromDevices, mergeFromDevice } from './device-settings.ts'
import { settingsFileHandlers } from './settings-files.ts'

export function readSettings(documents: Documents): Partial<AppSettings> {
  return documents.get<Partial<AppSettings>>('settings', 'app') ?? {}
}

/** Returns the global variables that the person has set, as environment variables for commands. */
export function readVariableEnvironment(documents: Documents): Record<string, string> {
  const known = readSettings(documents).globalVariables ?? []
  return Object.fromEntries(
    known.map(({ name, value }) => [name, typeof value === 'string' ? value : JSON.stringify(value)]),
  )
}

let newest: AppSettings
export function storeSettings(
  { database, emit }: Pick<Backend, 'database' | 'emit'>,
  settings: AppSettings,
): void {
  database.documents.put('settings', 'app', settings)
  // The event is sent a moment later, because the page that made the change has to get its answer first.
  newest = settings
  setImmediate(() => emit('settings:changed', newest))
}

/** Commands for the person's settings. These may contain secrets, so they are never logged. */
export function createSettingsService(backend: Backend): Service {
  return {
    handlers: {
      ...settingsFileHandlers,
      get_settings: (_, { device } = OWN_WINDOW) => {
        const settings = readSettings(backend.database.documents)
        return device === null ? settings : hideFromDevices(settings)
      },
      save_settings({ settings: sent, base }, { device } = OWN_WINDOW) {
        const stored = readSettings(backend.database.documents)
        const { launchAtLogin } = stored
        const wanted = base ? mergeSettings(base, sent, stored) : sent
        const settings = (device === null ? wanted : mergeFromDevice(stored, wanted)) as AppSettings
        if (!!settings.launchAtLogin !== !!launchAtLogin) setLaunchAtLogin(!!settings.launchAtLogin)
        storeSettings(backend, settings)
        return device === null ? settings : hideFromDevices(settings)
      },
    },
  }
}
