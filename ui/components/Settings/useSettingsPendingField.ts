import { watch } from 'vue'
import type { SettingsSearchEntry } from '@/settings/search/entry.ts'
import { state } from '@/store/app/state.ts'
import { settingsEntriesById } from '@/store/settings/settings-entries.ts'

export function useSettingsPendingField(
  active: () => boolean,
  open: (entry: SettingsSearchEntry) => void,
): void {
  watch(
    () => active() && state.settingsPendingField,
    id => {
      if (!id) return
      state.settingsPendingField = null
      const entry = settingsEntriesById.value.get(id)
      if (entry) open(entry)
    },
    { immediate: true, flush: 'post' },
  )
}
