import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { SettingsSearchEntry } from './entry.ts'

type Details = Omit<SettingsSearchEntry, 'id' | 'tab' | 'section' | 'label'>
/** Describes a row of a settings page: its name within the page, its label, and the setting that it edits. */
export type EntryRow = readonly [name: string, label: string, details?: keyof AppSettings | Details]

export function entryRows(
  tab: string,
  section: string | null,
  rows: readonly EntryRow[],
): SettingsSearchEntry[] {
  return rows.map(([name, label, details = {}]) => ({
    id: `${tab}.${name}`,
    tab,
    section,
    label,
    ...(typeof details === 'string' ? { keys: [details] } : details),
  }))
}
