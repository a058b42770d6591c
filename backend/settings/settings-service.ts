import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { Backend, Service } from '../service.ts'
import type { Documents } from '../storage/documents.ts'

export function readSettings(documents: Documents): Partial<AppSettings> {
  return documents.get<Partial<AppSettings>>('settings', 'app') ?? {}
}

/** The settings, stored exactly as sent. They may hold secrets: nothing here is ever logged. */
export function createSettingsService(backend: Backend): Service {
  return {
    handlers: {
      save_settings({ settings }) {
        const { documents } = backend.database
        documents.put('settings', 'app', settings)
        const stored = readSettings(documents) as AppSettings
        // The answer comes first; the event tells everybody else.
        setImmediate(() => backend.emit('settings:changed', stored))
        return stored
      },
    },
  }
}
