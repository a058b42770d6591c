import type { AppSettings } from '@shared/settings/app-settings.ts'
import {
  changedSettingsKeys,
  cloneSettingsValues,
  normalizeSettings,
  type SettingsKey,
  settingValuesEqual,
} from './schema-engine.ts'
import { settingsSchema } from './settings-schema.ts'

export const SETTINGS_HISTORY_CAPACITY = 100
/** Time between the last change in the settings dialog and saving it, in milliseconds. */
export const SETTINGS_AUTOSAVE_DEBOUNCE_MS = 500
/** After this time, in milliseconds, a save that hasn't ended is reported as hanging. */
export const SETTINGS_SAVE_STALL_MS = 30_000

/** Settings that are changed elsewhere than on the settings pages. Undo leaves them as they are. */
const OUTSIDE_HISTORY: readonly SettingsKey[] = ['explorerPanelLayout', 'aiModelRecents']

export const cloneSettings = (values: AppSettings): AppSettings => cloneSettingsValues(settingsSchema, values)
export const settingsEqual = (a: AppSettings, b: AppSettings): boolean =>
  changedSettingsKeys(settingsSchema, a, b).length === 0

export function normalizeAppSettings(raw: unknown, validProjectIds: readonly string[]): AppSettings {
  return normalizeSettings(settingsSchema, raw, { validProjectIds })
}
export function changedSettingsForHistory(a: AppSettings, b: AppSettings): SettingsKey[] {
  return changedSettingsKeys(settingsSchema, a, b).filter(key => !OUTSIDE_HISTORY.includes(key))
}
export function pickSettings(values: AppSettings, keys: readonly SettingsKey[]): Partial<AppSettings> {
  const copy = cloneSettings(values)
  return Object.fromEntries(keys.map(key => [key, copy[key]])) as Partial<AppSettings>
}

/** Returns the values that revert a change. Settings that were changed again since then are left out. */
export function buildSettingsUndoPatch(
  change: { before: Partial<AppSettings>; after: Partial<AppSettings>; keys: readonly SettingsKey[] },
  current: AppSettings,
): { patch: Partial<AppSettings>; changedSince: SettingsKey[] } {
  const changedSince = change.keys.filter(key => !settingValuesEqual(current[key], change.after[key]))
  const keys = change.keys.filter(key => !changedSince.includes(key))
  return { patch: pickSettings({ ...current, ...change.before }, keys), changedSince }
}
