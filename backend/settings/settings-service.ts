import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { Backend, Service } from '../service.ts'
import type { Documents } from '../storage/documents.ts'
import { settingsFileHandlers } from './settings-files.ts'

export function readSettings(documents: Documents): Partial<AppSettings> {
  return documents.get<Partial<AppSettings>>('settings', 'app') ?? {}
}

/** The settings, stored exactly as sent. They may hold secrets: nothing here is ever logged. */
export function createSettingsService(backend: Backend): Service {
  return {
    handlers: {
      ...settingsFileHandlers,
      save_settings({ settings }) {
        backend.database.documents.put('settings', 'app', settings)
        // The answer comes first; the event tells everybody else.
        setImmediate(() => backend.emit('settings:changed', settings))
        return settings
      },
    },
  }
}
