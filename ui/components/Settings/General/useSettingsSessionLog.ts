import { computed, type ComputedRef } from 'vue'
import { describeSettingsChange, type SettingsChangeDescription } from '@/settings/search/describe-change.ts'
import type { SettingsChange } from '@/settings/settings-history.ts'
import { buildSettingsUndoPatch } from '@/settings/settings-snapshots.ts'
import { settingsEntries } from '@/store/settings/settings-entries.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface SettingsLogRow extends SettingsChangeDescription {
  item: SettingsChange
  undo: ReturnType<typeof buildSettingsUndoPatch>
  /** Names of settings that were changed again later. Undoing this change leaves them as they are. */
  changedSince: string[]
}

/** Changes since the page was loaded, newest first. Each can be undone separately. */
export function useSettingsSessionLog(): {
  rows: ComputedRef<SettingsLogRow[]>
  undo: (change: SettingsChange) => Promise<void>
} {
  const { flushSettingsAutosave, settingsLog, state } = useVelmora()
  return {
    rows: computed(() =>
      settingsLog.value.map(item => {
        const undo = buildSettingsUndoPatch(item, state.settings)
        // Describe the later change as well, to get the names of the settings that it affects.
        const since = { keys: undo.changedSince, before: item.after, after: state.settings }
        const { keyLabels } = describeSettingsChange(since, state.settings, settingsEntries.value)
        return {
          ...describeSettingsChange(item, state.settings, settingsEntries.value),
          item,
          undo,
          changedSince: undo.changedSince.map(key => keyLabels[key] ?? key),
        }
      }),
    ),
    async undo(change) {
      const { patch } = buildSettingsUndoPatch(change, state.settings)
      if (!Object.keys(patch).length) return
      Object.assign(state.settingsDraft, patch)
      await flushSettingsAutosave({ source: 'undo' })
    },
  }
}
