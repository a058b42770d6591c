/*
 * Resets settings entries and tells whether an entry is modified or can't be changed on this
 * device. A reset writes a patch into the settings draft and then flushes the autosave. The ids
 * come as getters, so the computed values follow a changing id.
 */
import { computed, type ComputedRef } from 'vue'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import {
  isSettingsEntryWritable,
  listResettableSettingsEntries,
  type SettingsSearchEntry,
} from '@/settings/search/entry.ts'
import { buildSettingsResetPatch, settingsEntriesById } from '@/store/settings/settings-entries.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export async function applySettingsEntryResets(entries: readonly SettingsSearchEntry[]): Promise<void> {
  const { flushSettingsAutosave, state } = useVelmora()
  Object.assign(state.settingsDraft, buildSettingsResetPatch(entries))
  await flushSettingsAutosave()
}

export function useSettingsEntryReset(id: () => string | null | undefined): {
  entry: ComputedRef<SettingsSearchEntry | null>
  modified: ComputedRef<boolean>
  reset: () => void
} {
  const { state } = useVelmora()
  const entry = computed(() => settingsEntriesById.value.get(id() ?? '') ?? null)
  // Without a matching entry, modified is false and a reset does nothing.
  return {
    entry,
    modified: computed(
      () =>
        !!entry.value &&
        listResettableSettingsEntries([entry.value], state.settingsDraft, isRemoteControlClient()).length > 0,
    ),
    reset() {
      if (entry.value) void applySettingsEntryResets([entry.value])
    },
  }
}

/** Whether this device can't change the settings of a row or section. */
export function useFixedSettings(id: () => string | null | undefined): ComputedRef<boolean> {
  const { state } = useVelmora()
  return computed(() => {
    const entry = settingsEntriesById.value.get(id() ?? '')
    // An unknown id counts as changeable. Unlike the modified mark, this depends on the settings
    // in effect, not on the draft.
    return !!entry && !isSettingsEntryWritable(entry, state.settings, isRemoteControlClient())
  })
}
