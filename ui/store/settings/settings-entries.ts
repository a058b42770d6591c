import type { AppSettings } from '@shared/settings/app-settings.ts'
import { computed } from 'vue'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import {
  createSettingsSearchContext,
  isOfferedSettingsEntry,
  listResettableSettingsEntries,
  resetSettingsEntries,
  type SettingsSearchEntry,
} from '@/settings/search/entry.ts'
import { collectSettingsSearchEntries } from '@/settings/search/registry.ts'
import { cloneSettings } from '@/settings/settings-snapshots.ts'
import { validateSettings } from '@/settings/validate-settings.ts'
import { state } from '../app/state.ts'

// Computed once for the whole page. It is only computed again if a setting has changed which settings are offered.

export const settingsEntries = computed(() =>
  collectSettingsSearchEntries(createSettingsSearchContext(state.settingsDraft)),
)
export const settingsEntriesById = computed(
  () => new Map(settingsEntries.value.map(entry => [entry.id, entry])),
)
export const offeredSettingsEntries = computed(() => settingsEntries.value.filter(isOfferedSettingsEntry))
/** Settings that differ from their default value, and that may be changed on this device. */
export const modifiedSettingsEntries = computed(() =>
  listResettableSettingsEntries(offeredSettingsEntries.value, state.settingsDraft, isRemoteControlClient()),
)
export const modifiedSettingsCountByTab = computed(() => {
  const counts: Record<string, number> = {}
  for (const { markerless, tab } of modifiedSettingsEntries.value)
    if (!markerless) counts[tab] = (counts[tab] ?? 0) + 1
  return counts
})
export const settingsIssues = computed(
  () => new Map(validateSettings(state.settingsDraft).map(({ name, message }) => [name, message])),
)

export function buildSettingsResetPatch(entries: readonly SettingsSearchEntry[]): Partial<AppSettings> {
  return resetSettingsEntries(entries, cloneSettings(state.settingsDraft))
}
